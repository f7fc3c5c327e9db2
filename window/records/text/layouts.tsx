import { memo, useMemo, type ReactNode } from "react";
import { inWindowLanguage, speakerName, useLocale, type conversationOpening } from "#window/lib";
import { classes } from "#window/ui";
import { parseDialogLine, speakerColours, turnsOf } from "./dialog-line.ts";
import { mdBlocks, type MarkdownBlock } from "./md-blocks.ts";
import type { BodyPage } from "./source-body.tsx";
import { blocksOf, lengthOf, textOf, type TextBlock, type TextPage } from "./text-blocks.ts";

interface LayoutProps {
  pages: readonly BodyPage[];
  /** Finds the program's own words at the beginning of a plain text, which are shown in the window's language. */
  openingOf?: typeof conversationOpening | undefined;
}

/** The guess at a block's height until it has been in view: so many pixels for each character. */
const PX_PER_CHAR = 0.5;

/** Laid out only near the view. One block of 10 MB would take the browser most of a minute. */
function LazyBlock({ block, children }: { block: TextBlock; children: ReactNode }) {
  const containIntrinsicBlockSize = `auto ${Math.ceil(lengthOf(block) * PX_PER_CHAR)}px`;
  return <div style={{ contentVisibility: "auto", containIntrinsicBlockSize }}>{children}</div>;
}

/** Parts a run behind the words that are shown in the window's language, so that all others keep their offsets. */
function withOpening(run: TextBlock[number], openingOf: LayoutProps["openingOf"]): TextBlock {
  const opening = run.offset === 0 && openingOf?.(run.text);
  if (!opening) return [run];
  const { end, shown } = opening;
  return [
    { ...run, text: run.text.slice(0, end), shown },
    { ...run, text: run.text.slice(end), offset: end },
  ];
}

interface PlainBlockProps extends Pick<LayoutProps, "openingOf"> {
  block: TextBlock;
}

const PlainBlock = memo(function PlainBlock({ block, openingOf }: PlainBlockProps) {
  useLocale();
  const runs = block.flatMap((run) => withOpening(run, openingOf));
  return (
    <LazyBlock block={block}>
      {runs.map(({ chunkId, offset, text, shown = text }) => (
        <span
          key={`${chunkId}@${offset}`}
          data-chunk-id={chunkId}
          data-offset={offset}
          data-length={text.length}
        >
          {shown}
        </span>
      ))}
    </LazyBlock>
  );
});

interface PlainLayoutProps extends Pick<LayoutProps, "openingOf"> {
  pages: readonly TextPage[];
}

/** The text character for character, so that a span of a chunk is a span of what is drawn. */
export function PlainLayout({ pages, openingOf }: PlainLayoutProps) {
  return (
    <div className="whitespace-pre-wrap">
      {blocksOf(pages).map((block, place) => (
        <PlainBlock key={place} block={block} openingOf={openingOf} />
      ))}
    </div>
  );
}

const LINE_LOOKS: Record<MarkdownBlock["kind"], string> = {
  h1: "pt-3 text-[16px] font-semibold text-ink",
  h2: "pt-2 text-[14px] font-semibold text-ink",
  quote: "border-l-2 border-stone-strong pl-3 text-hint",
  li: "pl-1",
  ol: "pl-1",
  p: "",
};

const MarkdownLines = memo(function MarkdownLines({ block }: { block: TextBlock }) {
  return (
    <LazyBlock block={block}>
      {mdBlocks(textOf(block)).map(({ kind, marker, segs }, line) => (
        <div key={line} className={classes("mb-2 flex gap-2", LINE_LOOKS[kind])}>
          {marker && <span className="shrink-0 text-hint">{marker}</span>}
          <span className="min-w-0">
            {segs.map(({ text, bold }, place) =>
              bold ? <strong key={place}>{text}</strong> : text,
            )}
          </span>
        </div>
      ))}
    </LazyBlock>
  );
});

export function MarkdownLayout({ pages }: LayoutProps) {
  return blocksOf(pages).map((block, place) => <MarkdownLines key={place} block={block} />);
}

const SPEAKER_COLOURS = ["text-dim-0-ink", "text-dim-1-ink", "text-dim-2-ink", "text-dim-3-ink"];

/** One row for each turn: time, speaker, words. */
export const ConversationLayout = memo(function ConversationLayout({ pages }: LayoutProps) {
  useLocale();
  const lines = useMemo(
    () =>
      turnsOf(pages.flatMap(({ items }) => items)).map(
        ({ chunkId, redacted, content, offsetMs }) => ({
          chunkId,
          redacted,
          ...parseDialogLine(content, offsetMs),
        }),
      ),
    [pages],
  );
  const colours = speakerColours(lines);
  const hasTimes = lines.some(({ time }) => time);
  return lines.map(({ chunkId, redacted, time, speaker, text }) => (
    <div
      key={chunkId}
      data-chunk-id={chunkId}
      className={classes(
        "grid items-baseline gap-2 py-1.5",
        hasTimes ? "grid-cols-[3rem_4.5rem_1fr]" : "grid-cols-[4.5rem_1fr]",
      )}
    >
      {hasTimes && <span className="font-mono text-[10px] text-hint">{time}</span>}
      <span
        className={classes("text-[12px]", SPEAKER_COLOURS[colours.get(speaker)!] ?? "text-hint")}
      >
        {speakerName(speaker)}
      </span>
      <span className={classes("whitespace-pre-wrap", redacted && "opacity-55")}>
        {speaker ? text : inWindowLanguage(text)}
      </span>
    </div>
  ));
});
