import { Check, ChevronRight } from "lucide-react";
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { Button, ModelBrandIcon, ReadFailure } from "#window/ui";
import { GroupView } from "./group-view.tsx";
import { selectionIn, type ActiveModel, type ModelGroup } from "./model-groups.ts";
import { SourceLabel } from "./source-label.tsx";
import { useActiveModel, useModelGroups } from "./use-model-groups.ts";

/** Agent, model and thinking level of new chats, chosen by vendor. */
export function AgentSettings() {
  const { t } = useTranslation("model");
  const { groups, isDetecting, error, isStale } = useModelGroups();
  const active = useActiveModel(groups);
  // The group stays known after it is closed: its row takes the focus back.
  const [last, setLast] = useState<{ id: string; isOpen: boolean } | null>(null);
  const opened = last?.isOpen && groups.find(({ id }) => id === last.id);

  if (opened) {
    const back = () => setLast({ id: opened.id, isOpen: false });
    return <GroupView group={opened} active={active} onBack={back} />;
  }
  // The line is as high as three rows, so that the settings below hardly move when the rows arrive.
  if (isDetecting)
    return <p className="min-h-48.5 text-[12px] text-hint">{t("agentSettings.detectingCli")}</p>;
  return (
    <div className="space-y-2 text-[12px]">
      {error && <ReadFailure error={error} />}
      {isStale && <p className="text-error">{t("modelAccess.defaultStale")}</p>}
      {!error && groups.every(({ unavailable }) => unavailable) && (
        <p className="text-hint">{t("modelAccess.connectFirst")}</p>
      )}
      {groups.map((group) => (
        <GroupRow
          key={group.id}
          group={group}
          active={active}
          autoFocus={group.id === last?.id}
          onOpen={() => setLast({ id: group.id, isOpen: true })}
        />
      ))}
    </div>
  );
}

interface GroupRowProps {
  group: ModelGroup;
  active: ActiveModel;
  autoFocus: boolean;
  onOpen: () => void;
}

function GroupRow({ group, active, autoFocus, onOpen }: GroupRowProps) {
  const { t } = useTranslation("model");
  const { selected, standard, level } = selectionIn(group, active);
  const inUse = [(selected ?? standard)?.label, level?.label].filter(Boolean).join(" · ");
  return (
    <Button
      variant="card"
      size="auto"
      className="flex py-2.5 disabled:[&>:first-child]:grayscale"
      autoFocus={autoFocus}
      data-active={selected !== undefined}
      aria-current={selected !== undefined}
      disabled={group.unavailable !== undefined}
      title={group.unavailable}
      onClick={onOpen}
    >
      <ModelBrandIcon brand={group.brand} size={22} />
      <span className="min-w-0 flex-1">
        <span className="flex items-baseline gap-2">
          <span className="truncate text-[13px] font-medium">{group.name}</span>
          <SourceLabel source={group.source} />
        </span>
        <span className="block truncate text-[12px] text-hint">
          {group.unavailable
            ? t("agentSettings.notDetected")
            : inUse || t("modelChip.defaultModel")}
        </span>
      </span>
      {selected && <Check size={14} aria-hidden className="text-accent" />}
      {!group.unavailable && <ChevronRight size={14} aria-hidden className="text-hint" />}
    </Button>
  );
}
