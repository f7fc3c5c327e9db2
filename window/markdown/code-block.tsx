import { isValidElement, memo, type ComponentProps } from "react";
import type { ExtraProps } from "streamdown/core";
import type { Line } from "./highlight-worker.ts";
import { useColours } from "./use-colours.ts";

const ColouredLine = memo(function ColouredLine({ line }: { line: Line }) {
  return line.map(({ content, htmlStyle, offset }) => (
    <span key={offset} style={htmlStyle}>
      {content}
    </span>
  ));
});

/** Fenced or indented code, coloured by its language. */
export function CodeBlock({ children }: ComponentProps<"pre"> & ExtraProps) {
  const inner = isValidElement<{ className?: string; children?: string }>(children)
    ? children.props
    : {};
  const code = (inner.children ?? "").replace(/\n+$/, "");
  const [, language = ""] = /language-(\S+)/.exec(inner.className ?? "") ?? [];
  const coloured = useColours(code, language);
  return (
    <pre
      // Long code scrolls, by keyboard too.
      tabIndex={0}
      className="focus-ring max-h-200 overflow-auto rounded-[10px] border border-stone bg-surface px-4 py-3 font-mono text-[12px] leading-[1.65] text-ink"
    >
      <code>
        {coloured?.lines.map((line, index) => (
          // Lines only ever grow at the end.
          // oxlint-disable-next-line react/no-array-index-key
          <span key={index}>
            {index > 0 && "\n"}
            <ColouredLine line={line} />
          </span>
        ))}
        {code.slice(coloured?.code.length ?? 0)}
      </code>
    </pre>
  );
}
