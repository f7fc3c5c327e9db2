import { useEffect, useMemo, useState, type ReactNode } from "react";
import { useTranslation } from "react-i18next";
import { MarkdownMessage } from "#window/markdown";
import { useFileText, type FileText } from "../file-data.ts";
import { Column, ModeToggle, ReadStatus } from "../parts.tsx";
import { markdownSlices, type Slice } from "./markdown-slices.ts";
import { CHUNK, TextEnd } from "./text-end.tsx";
import { TextViewer } from "./text-viewer.tsx";

const MODES = ["rendered", "raw"] as const;

export function MarkdownViewer({ url }: { url: string }) {
  const { t } = useTranslation("files");
  const [mode, setMode] = useState<(typeof MODES)[number]>("rendered");
  const { data, error, refetch } = useFileText(url);
  if (!data || error) return <ReadStatus error={error} onRetry={refetch} />;
  const options = MODES.map((value) => ({ value, label: t(`files.${value}`) }));
  return (
    <div>
      <div className="pointer-events-none sticky top-0 z-1 -mb-4 flex justify-end p-2">
        <div className="pointer-events-auto rounded-full bg-surface">
          <ModeToggle options={options} value={mode} onChange={setMode} />
        </div>
      </div>
      {mode === "raw" ? <TextViewer url={url} /> : <Rendered file={data} />}
    </div>
  );
}

function Rendered({ file: { text, isCut } }: { file: FileText }) {
  const [limit, setLimit] = useState(CHUNK);
  const slices = useMemo(() => markdownSlices(text, limit), [text, limit]);
  const end = slices.at(-1)?.end ?? 0;
  return (
    <Column>
      <SlicedMarkdown slices={slices}>
        <TextEnd rest={text.length - end} isCut={isCut} onMore={() => setLimit(end + CHUNK)} />
      </SlicedMarkdown>
    </Column>
  );
}

/** Draws one slice after another, so that the window answers in between; `children` follow the last. */
export function SlicedMarkdown({ slices, children }: { slices: Slice[]; children: ReactNode }) {
  const [drawn, setDrawn] = useState(1);
  const isWhole = drawn >= slices.length;
  useEffect(() => {
    const timer = isWhole ? undefined : setTimeout(() => setDrawn(drawn + 1));
    return () => clearTimeout(timer);
  }, [drawn, isWhole]);
  return (
    <>
      {slices.slice(0, drawn).map(({ text }, place) => (
        <div
          key={place}
          className="mb-3 [contain-intrinsic-block-size:auto_2000px] [content-visibility:auto]"
        >
          <MarkdownMessage text={text} variant="reply" />
        </div>
      ))}
      {isWhole && children}
    </>
  );
}
