/*
 * Draws the edits of a file as coloured lines, each edit under a header with its number, tool,
 * line counts and time. `DiffViewer` hands each edit to a memoised `Edit`, which takes the sign
 * and colours of a line from `LOOKS` by the line's kind.
 */
import { memo } from "react";
import { useTranslation } from "react-i18next";
import type { FileEdit } from "#window/chats";
import { diffStats, formatDateTime, type DiffLine } from "#window/lib";
import { classes } from "#window/ui";
import { ViewerStatus } from "./parts.tsx";

/** The most lines that are drawn of one edit. */
const MAX_LINES = 2000;

/**
 * Keyed by the union of kinds, so a kind added to `DiffLine` fails the type check until it has a
 * look here.
 */
const LOOKS: Record<DiffLine["kind"], { sign: string; colours: string }> = {
  add: { sign: "+", colours: "bg-success/10 text-success" },
  del: { sign: "−", colours: "bg-error/10 text-error" },
  same: { sign: " ", colours: "text-paper" },
  hunk: { sign: " ", colours: "bg-ink/5 text-hint" },
};

/** What an agent did to one file, edit by edit. */
export function DiffViewer({ edits }: { edits: readonly FileEdit[] }) {
  const { t } = useTranslation("files");
  if (edits.length === 0) return <ViewerStatus kind="info" text={t("files.noEdits")} />;
  // The place in the list is both the key and, plus one, the number shown. Edits added at the end
  // leave the earlier ones as they are; one put in front would renumber them all.
  return (
    <div className="space-y-5 p-4">
      {edits.map(({ tool, ts, lines }, place) => (
        <Edit key={place} index={place + 1} tool={tool} ts={ts} lines={lines} />
      ))}
    </div>
  );
}

/**
 * The props are compared by identity, so an edit is spared a redraw only while its `lines` stay
 * the same array.
 */
const Edit = memo(function Edit({
  index,
  tool,
  ts,
  lines,
}: Omit<FileEdit, "itemId"> & { index: number }) {
  const { t } = useTranslation("files");
  const { added, removed } = diffStats(lines);
  const title = t("files.editNo", { index });
  // The browser skips the layout of sections out of sight and takes them as 200 pixels high until
  // it has drawn them once.
  return (
    <section
      aria-label={title}
      className="font-mono text-[11.5px] [contain-intrinsic-block-size:auto_200px] [content-visibility:auto]"
    >
      <header className="mb-1.5 flex gap-1.5 text-[11px] whitespace-nowrap text-hint">
        <span className="truncate">
          {title} · {tool} ·
        </span>
        <span className="text-success">+{added}</span>
        <span className="text-error">−{removed}</span>
        <span className="ml-auto pl-2">{formatDateTime(new Date(ts).toISOString())}</span>
      </header>
      <div className="overflow-x-auto rounded-card border border-stone py-1">
        <div className="w-max min-w-full leading-[1.7] whitespace-pre">
          {lines.slice(0, MAX_LINES).map(({ kind, text }, line) => (
            <div key={line} data-kind={kind} className={classes("pr-3", LOOKS[kind].colours)}>
              <span className="inline-block w-6 text-center select-none">{LOOKS[kind].sign}</span>
              {text || " "}
            </div>
          ))}
          {lines.length > MAX_LINES && (
            <div className="pl-6 text-hint">
              {t("files.moreLines", { count: lines.length - MAX_LINES })}
            </div>
          )}
        </div>
      </div>
    </section>
  );
});
