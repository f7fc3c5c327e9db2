import type { CodeHighlighterPlugin, HighlightResult } from "@streamdown/code";
import { isValidElement, memo, useEffect, useState, type ComponentProps } from "react";
import { useIsCodeFenceIncomplete, type ExtraProps } from "streamdown/core";

type Line = HighlightResult["tokens"][number];
type Language = Parameters<CodeHighlighterPlugin["highlight"]>[0]["language"];

let loading: Promise<CodeHighlighterPlugin> | undefined;

/** The highlighter weighs more than the rest of the window; it comes with the first piece of code. */
function loadHighlighter(): Promise<CodeHighlighterPlugin> {
  return (loading ??= import("@streamdown/code").then(({ code }) => code));
}

/** The coloured lines of the code, or of its beginning while the rest is on its way. */
function useColours(code: string, language: string): { code: string; lines: Line[] } | null {
  const isIncomplete = useIsCodeFenceIncomplete();
  const [coloured, setColoured] = useState<{ code: string; lines: Line[] } | null>(null);
  useEffect(() => {
    if (!language) return undefined;
    let isCurrent = true;
    const show = ({ tokens }: HighlightResult) => {
      if (isCurrent) setColoured({ code, lines: tokens });
    };
    void loadHighlighter().then((highlighter) => {
      const known = highlighter.highlight(
        {
          code,
          language: language as Language,
          themes: ["one-light", "one-dark-pro"],
          isIncomplete,
        },
        show,
      );
      if (known) show(known);
    });
    return () => {
      isCurrent = false;
    };
  }, [code, language, isIncomplete]);
  return coloured && code.startsWith(coloured.code) ? coloured : null;
}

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
  const coloured = useColours(code, /language-(\S+)/.exec(inner.className ?? "")?.[1] ?? "");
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
