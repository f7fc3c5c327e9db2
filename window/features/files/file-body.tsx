import {
  Download,
  FolderOpen,
  PanelRight,
  PanelRightClose,
  SquareArrowOutUpRight,
} from "lucide-react";
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { archiveNameOf } from "#api";
import { reveal, type FileEdit } from "#window/chats";
import { revealLabel } from "#window/lib";
import { RecordBody } from "#window/records";
import { Button, download, NamedIconButton } from "#window/ui";
import {
  DiffViewer,
  FileViewer,
  ModeToggle,
  Note,
  ViewerStatus,
  type ResolvedTarget,
} from "#window/viewers";
import { Crumbs } from "./crumbs.tsx";
import { ExtractResult } from "./extract-result.tsx";

type Mode = "original" | "location" | "result" | "diff";

interface FileBodyProps {
  resolved: ResolvedTarget;
  hit: string | undefined;
  crumbs: string[];
  edits: readonly FileEdit[];
  /** The file was opened at its changes. */
  initialDiff: boolean;
  /** Where a file of a working folder lies on the disk. */
  revealPath: string | undefined;
  listOpen: boolean;
  narrow: boolean;
  onToggleList: () => void;
  onOpenSource: (sourceId: string) => void;
}

/** The bar of one file and the area that shows it: two rows of the pane's grid. */
export function FileBody(props: FileBodyProps) {
  const { resolved, hit, edits, initialDiff, narrow } = props;
  const { t } = useTranslation("files");
  const [chosen, choose] = useState<Mode>();
  // After a reload the edits arrive later than the body starts.
  const mode = chosen ?? (hit ? "location" : initialDiff && edits.length > 0 ? "diff" : "original");

  const isRecord = resolved.status === "ready" && resolved.target.source !== null;
  const modes: { value: Mode; label: string }[] = isRecord
    ? [
        { value: "original", label: t("files.tabOriginal") },
        ...(hit ? [{ value: "location", label: t("files.tabLocation") } as const] : []),
        { value: "result", label: t("files.tabResult") },
      ]
    : [
        { value: "original", label: t("files.tabPreview") },
        { value: "diff", label: t("files.tabDiff") },
      ];
  return (
    <>
      <div className="col-span-full flex items-center gap-1 border-y border-stone pr-2.5 pl-4">
        <Crumbs items={props.crumbs} narrow={narrow} />
        {(isRecord || edits.length > 0) && (
          <ModeToggle options={modes} value={mode} onChange={choose} />
        )}
        <Actions {...props} />
      </div>
      <div
        key={mode}
        role="tabpanel"
        // A long text scrolls, by keyboard too.
        tabIndex={0}
        className="focus-ring relative overflow-auto [--ring-offset:-2px]"
      >
        <Shown {...props} mode={mode} />
      </div>
    </>
  );
}

function Actions({
  resolved,
  revealPath,
  narrow,
  listOpen,
  onToggleList,
  onOpenSource,
}: FileBodyProps) {
  const { t } = useTranslation("files");
  const { source, url, name = "" } = resolved.status === "ready" ? resolved.target : {};
  const listLabel = listOpen ? "files.hideList" : "files.showList";
  const pill = { variant: "pill", size: "pill-sm", className: "mx-1" } as const;
  // A disabled button keeps its tooltip, which says why.
  const icon = { iconSize: 14, className: "disabled:pointer-events-auto disabled:cursor-default" };
  return (
    <>
      {source &&
        (narrow ? (
          <NamedIconButton
            {...icon}
            icon={SquareArrowOutUpRight}
            label={t("files.openRecord")}
            onClick={() => onOpenSource(source.sourceId)}
          />
        ) : (
          <Button {...pill} onClick={() => onOpenSource(source.sourceId)}>
            {t("files.openRecordLink")}
          </Button>
        ))}
      {revealPath &&
        (narrow ? (
          <NamedIconButton
            {...icon}
            icon={FolderOpen}
            label={revealLabel()}
            onClick={() => reveal(revealPath)}
          />
        ) : (
          <Button {...pill} onClick={() => reveal(revealPath)}>
            {revealLabel()}
          </Button>
        ))}
      <NamedIconButton
        {...icon}
        icon={Download}
        label={t(url ? "files.download" : "files.noDownload")}
        disabled={!url}
        onClick={() => void download(url!, archiveNameOf(name))}
      />
      <NamedIconButton
        {...icon}
        icon={listOpen ? PanelRightClose : PanelRight}
        label={t(narrow ? "files.listTooNarrow" : listLabel)}
        aria-expanded={listOpen}
        disabled={narrow}
        onClick={onToggleList}
      />
    </>
  );
}

function Shown({ mode, resolved, hit, edits, onOpenSource }: FileBodyProps & { mode: Mode }) {
  const { t } = useTranslation("files");
  if (mode === "diff") return <DiffViewer edits={edits} />;
  if (resolved.status === "pending") return <ViewerStatus kind="loading" />;
  if (resolved.status === "error")
    return <ViewerStatus kind="error" text={resolved.message} onRetry={resolved.retry} />;
  const { target } = resolved;
  if (target.source && mode === "result")
    return <ExtractResult detail={target.source} onOpenSource={onOpenSource} />;
  if (target.source && mode === "location")
    return (
      <div className="px-5 py-4">
        <Note>{t("files.locationHint")}</Note>
        <RecordBody detail={target.source} hit={hit} />
      </div>
    );
  return <FileViewer target={target} onOpenSource={onOpenSource} />;
}
