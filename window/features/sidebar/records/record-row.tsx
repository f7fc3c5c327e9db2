import { memo } from "react";
import { useTranslation } from "react-i18next";
import type { SourceListItem } from "#api";
import { formatDateTime } from "#window/lib";
import {
  isConversationSource,
  sourceKindLabel,
  sourceStatus,
  type SourceStatus,
} from "#window/records";
import { classes } from "#window/ui";
import { finishedLabel } from "./list-rules.ts";

const tones: Record<SourceStatus, string> = {
  pending: "text-error",
  queued: "text-warning",
  running: "text-warning",
  waiting: "text-warning",
  failed: "text-error",
  cancelled: "text-hint",
  interrupted: "text-hint",
  done: "text-success",
};

/** Only the dots are dimmed: the text in the same colour would be too faint to read. */
const dots: Partial<Record<SourceStatus, string>> = {
  pending: "scale-125 shadow-[0_0_6px] motion-safe:animate-breathe",
  queued: "opacity-75",
  waiting: "opacity-75",
  done: "opacity-80",
};

/** In pixels. */
export const ROW_HEIGHT = 34;

interface SourceRowProps {
  item: SourceListItem;
  selected: boolean;
  onSelect: (sourceId: string) => void;
}

export const SourceRow = memo(function SourceRow({ item, selected, onSelect }: SourceRowProps) {
  const { t } = useTranslation(["sidebar", "common"]);
  const { capturedAt, extractedAt } = item;
  const title = item.title || t("common:unnamed");
  const status = sourceStatus(item);
  const isPending = status === "pending";
  const came = t(isConversationSource(item) ? "sourceList.captured" : "sourceList.uploaded");
  const finished =
    extractedAt && item.extractStatus === "done"
      ? ` ${t("sourceList.finished", { at: finishedLabel(capturedAt, extractedAt) })}`
      : "";
  return (
    <li style={{ height: ROW_HEIGHT }}>
      <button
        type="button"
        aria-current={selected}
        title={`${title}\n${sourceKindLabel(item)} · ${came} ${formatDateTime(capturedAt)}${finished}`}
        className={classes(
          "focus-ring flex h-8.25 w-full cursor-pointer items-center gap-2.5 rounded-card border border-transparent px-2.5 text-left [--ring-offset:-2px]",
          selected ? "border-accent/45 bg-accent/12" : isPending ? "bg-error/8" : "hover:bg-ink/5",
        )}
        onClick={() => onSelect(item.sourceId)}
      >
        <span
          aria-hidden
          className={classes(
            "size-1.5 shrink-0 rounded-full bg-current",
            tones[status],
            dots[status],
          )}
        />
        <span className="min-w-0 flex-1 truncate text-[12.5px] text-ink">{title}</span>
        <span
          className={classes(
            "shrink-0 text-[11px]",
            tones[status],
            isPending && "motion-safe:animate-breathe-text",
          )}
        >
          {t(`sourceList.status.${status}`)}
        </span>
      </button>
    </li>
  );
});
