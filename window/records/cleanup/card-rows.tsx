import { ChevronRight } from "lucide-react";
import { useState, type ReactNode } from "react";
import { useTranslation } from "react-i18next";
import type { IngestItem, IngestRejectedRef, IngestSourceRef } from "#harness";
import { processingErrorSummary, technicalErrorDetails } from "#window/lib";
import { Button, classes, FileTypeIcon, useLongList, type FileFamily } from "#window/ui";
import { canRetry, type CardRow } from "./card-state.ts";
import { RowStatus } from "./row-status.tsx";

export const LINE = "flex h-8 items-center gap-2.5 px-3 text-[12px]";
const STATE = "ml-auto max-w-3/5 shrink-0 truncate text-right text-[11.5px] text-hint";

/** The ways from a card to a record. */
export interface RecordLinks {
  onOpenSource: (sourceId: string) => void;
  /** Shows the record's file beside the chat. */
  onPreview: (sourceId: string) => void;
}

interface RowLook extends RecordLinks {
  family: FileFamily | undefined;
}

function Title({ title, onOpen }: { title: string; onOpen?: (() => void) | undefined }) {
  const { t } = useTranslation("agent");
  const look = "min-w-0 flex-1 truncate text-left text-ink";
  if (!onOpen)
    return (
      <span className={look} title={title}>
        {title}
      </span>
    );
  return (
    <button
      type="button"
      title={`${title}\n${t("sourceState.preview")}`}
      className={`${look} focus-ring cursor-pointer rounded-sm hover:text-accent`}
      onClick={onOpen}
    >
      {title}
    </button>
  );
}

function Action({ onClick, children }: { onClick: () => void; children: ReactNode }) {
  return (
    <Button variant="text-accent" size="inline" className="text-[11.5px]" onClick={onClick}>
      {children}
    </Button>
  );
}

interface SourceRowProps extends RowLook {
  row: CardRow;
  /** Absent while records of this card are being sent for another reading. */
  onRetry: ((sourceId: string) => void) | undefined;
}

function SourceRow({ row, family, onRetry, onOpenSource, onPreview }: SourceRowProps) {
  const { t } = useTranslation(["agent", "common"]);
  const [isOpen, setIsOpen] = useState(false);
  const { sourceId, title, status, phase } = row;
  const error = status?.extractStatus === "failed" && status.lastError;
  const state = <RowStatus row={row} />;
  return (
    <li className="transition-colors hover:bg-ink/3">
      <div className={LINE}>
        <FileTypeIcon
          size="sm"
          name={status?.originalFilename ?? title}
          family={family ?? (status?.mediaType === "image" ? "image" : undefined)}
        />
        <Title title={title} onOpen={phase === "gone" ? undefined : () => onPreview(sourceId)} />
        {error ? (
          <button
            type="button"
            aria-expanded={isOpen}
            className={classes(
              STATE,
              "focus-ring flex cursor-pointer items-center gap-1 rounded-sm",
            )}
            onClick={() => setIsOpen(!isOpen)}
          >
            <span className="truncate">{state}</span>
            <ChevronRight
              size={11}
              aria-hidden
              className={classes("shrink-0 transition-transform", isOpen && "rotate-90")}
            />
          </button>
        ) : (
          <span className={STATE}>{state}</span>
        )}
        {onRetry && canRetry(row) && (
          <Action onClick={() => onRetry(sourceId)}>{t("common:retry")}</Action>
        )}
        {phase === "done" && (
          <Action onClick={() => onOpenSource(sourceId)}>{t("ingest.record")}</Action>
        )}
      </div>
      {error && isOpen && (
        <pre
          tabIndex={0}
          className="focus-ring mx-3 mb-2 max-h-55 overflow-y-auto rounded-card bg-ink/5 px-3 py-2 font-mono text-[11px] break-all whitespace-pre-wrap text-paper"
        >
          <span className="mb-1 block font-sans text-[11.5px] break-normal wrap-anywhere text-ink">
            {processingErrorSummary(error, Infinity)}
          </span>
          {technicalErrorDetails(error)}
        </pre>
      )}
    </li>
  );
}

function DuplicateRow({
  sourceId,
  title,
  family,
  isGone,
  onOpenSource,
  onPreview,
}: IngestSourceRef & RowLook & { isGone: boolean }) {
  const { t } = useTranslation("agent");
  return (
    <li className={LINE}>
      <FileTypeIcon size="sm" name={title} family={family} />
      <Title title={title} onOpen={isGone ? undefined : () => onPreview(sourceId)} />
      <span className={STATE}>{t(isGone ? "sourceState.gone" : "ingest.duplicate")}</span>
      {!isGone && <Action onClick={() => onOpenSource(sourceId)}>{t("ingest.record")}</Action>}
    </li>
  );
}

function RefusedRow({ filename, reason }: IngestRejectedRef) {
  const { t } = useTranslation("agent");
  return (
    <li className={classes(LINE, "opacity-75")}>
      <FileTypeIcon size="sm" name={filename} />
      <Title title={filename} />
      <span className={classes(STATE, "text-error")} title={reason}>
        {t("sourceState.rejected", { reason })}
      </span>
    </li>
  );
}

/** The height of `LINE` in pixels. */
const ROW_HEIGHT = 32;
const BOX_HEIGHT = 10 * ROW_HEIGHT;

interface CardRowsProps extends RecordLinks, Pick<SourceRowProps, "onRetry"> {
  item: IngestItem;
  rows: readonly CardRow[];
  /** The records that are gone, duplicates too. */
  missing: readonly string[];
}

/** A card's records, duplicates and refused files. An export brings thousands: only those in sight are drawn. */
export function CardRows({
  item: { origin, duplicates, rejected },
  rows,
  missing,
  onRetry,
  ...links
}: CardRowsProps) {
  const look: RowLook = { ...links, family: origin === "session" ? "conversation" : undefined };
  const total = rows.length + duplicates.length + rejected.length;
  const { first, end, style, onScroll } = useLongList(total, ROW_HEIGHT, BOX_HEIGHT);

  function rowAt(index: number) {
    const row = rows[index];
    if (row) return <SourceRow key={index} row={row} onRetry={onRetry} {...look} />;
    const duplicate = duplicates[index - rows.length];
    if (duplicate) {
      const isGone = missing.includes(duplicate.sourceId);
      return <DuplicateRow key={index} isGone={isGone} {...duplicate} {...look} />;
    }
    return <RefusedRow key={index} {...rejected[index - rows.length - duplicates.length]!} />;
  }
  return (
    <div
      className="mb-1 overflow-y-auto [overflow-anchor:none]"
      style={{ maxHeight: BOX_HEIGHT }}
      onScroll={onScroll}
    >
      <ul style={style}>
        {Array.from({ length: end - first }, (_, offset) => rowAt(first + offset))}
      </ul>
    </div>
  );
}
