import { useId, useLayoutEffect, useRef } from "react";
import { useTranslation } from "react-i18next";
import { basenameOf, fileTabId, parseFileRef, type FileTab } from "#window/lib";
import { fileLabelOf, useSourceDetail } from "#window/records";
import { classes, DismissIconButton } from "#window/ui";
import type { SessionAttachment } from "#window/viewers";

interface PaneTabsProps {
  tabs: FileTab[];
  /** Tabs are named by their identity, `fileTabId`. */
  active: string;
  names: ReadonlyMap<string, string>;
  /** Those of the pane's chat: they name the tabs that have not been shown since a reload. */
  attachments: SessionAttachment[];
  onChange: (id: string) => void;
  onClose: (id: string) => void;
  onClosePane: () => void;
}

export function PaneTabs({
  tabs,
  active,
  names,
  attachments,
  onChange,
  onClose,
  onClosePane,
}: PaneTabsProps) {
  const { t } = useTranslation("files");
  const ownId = useId();
  const ids = tabs.map(({ file }) => fileTabId(file));
  const elementId = (place: number) => `${ownId}${place}`;
  function attachmentName(tabId: string): string | undefined {
    const ref = parseFileRef(tabId);
    return attachments.find(({ id }) => ref?.kind === "attachment" && id === ref.attachmentId)
      ?.name;
  }
  return (
    <div className="col-span-full flex items-center gap-1 px-2.5">
      <div className="flex min-w-0 flex-1 gap-1 overflow-x-auto py-1 [scrollbar-width:none]">
        {/* A tablist may hold only tabs. Each shares its frame with a close button, so they are owned by id. */}
        <div
          role="tablist"
          aria-label={t("files.paneLabel")}
          aria-owns={ids.map((_, place) => elementId(place)).join(" ")}
          className="sr-only"
        />
        {ids.map((id, place) => (
          <FileTabButton
            key={id}
            elementId={elementId(place)}
            id={id}
            name={names.get(id) ?? attachmentName(id)}
            active={id === active}
            onChange={() => onChange(id)}
            onClose={() => onClose(id)}
          />
        ))}
      </div>
      <DismissIconButton label={t("files.closePane")} onClick={onClosePane} />
    </div>
  );
}

interface FileTabButtonProps {
  elementId: string;
  id: string;
  name: string | undefined;
  active: boolean;
  onChange: () => void;
  onClose: () => void;
}

function FileTabButton(props: FileTabButtonProps) {
  const { elementId, id, name, active, onChange, onClose } = props;
  const { t } = useTranslation("files");
  const ref = parseFileRef(id);
  const record = useSourceDetail(!name && ref?.kind === "source" ? ref.sourceId : null).data;
  const fallback = ref?.kind === "output" ? basenameOf(ref.path) : t("files.paneLabel");
  const title = name ?? (record ? fileLabelOf(record) : fallback);

  // The tab grows when its name arrives, so that is watched too.
  const tab = useRef<HTMLDivElement>(null);
  const shownTitle = active && title;
  useLayoutEffect(() => {
    if (shownTitle) tab.current!.scrollIntoView({ block: "nearest", inline: "nearest" });
  }, [shownTitle]);

  return (
    <div
      ref={tab}
      className={classes(
        "flex h-7.5 shrink-0 items-center rounded-card border pr-1",
        active ? "border-stone-strong bg-ink/5" : "border-transparent text-hint hover:text-ink",
      )}
    >
      <button
        id={elementId}
        type="button"
        role="tab"
        aria-selected={active}
        title={title}
        className="focus-ring h-full cursor-pointer rounded-card pr-1 pl-2.5 text-[12px] [--ring-offset:-1px]"
        onClick={onChange}
      >
        <span className="block max-w-37.5 truncate">{title}</span>
      </button>
      <DismissIconButton size="icon-xs" label={t("files.closeTab", { title })} onClick={onClose} />
    </div>
  );
}
