import { useMemo, useState } from "react";
import { sliceText } from "#text";
import { PlainLayout, type TextPage } from "#window/records";
import { useFileText, type FileText } from "../file-data.ts";
import { ReadStatus } from "../parts.tsx";
import { indentJson } from "./indent-json.ts";
import { CHUNK, TextEnd } from "./text-end.tsx";

export const MONOSPACE = "font-mono text-[12px] leading-[1.7] wrap-anywhere text-paper";

/** The layout breaks an endless line only between pieces; this is their length. */
const PIECE = 10_000;

/** A text in pages of `CHUNK` characters. No piece ends in half a character. */
function pagesOf(text: string): TextPage[] {
  const whole = (at: number) => at - 2 + sliceText(text.slice(at - 2, at + 1), 0, 2).length;
  const cutAt = (at: number) => (at === 0 || at >= text.length ? at : whole(at));
  const pieces = Array.from({ length: Math.ceil(text.length / PIECE) }, (_, place) => ({
    chunkId: String(place),
    content: text.slice(cutAt(place * PIECE), cutAt((place + 1) * PIECE)),
  }));
  const byPage = Map.groupBy(pieces, (_, place) => Math.floor((place * PIECE) / CHUNK));
  return [...byPage.values()].map((items) => ({ items }));
}

/** Plain text, code or JSON. */
export function TextViewer({ url, json = false }: { url: string; json?: boolean }) {
  const { data, error, refetch } = useFileText(url);
  if (!data || error) return <ReadStatus error={error} onRetry={refetch} />;
  return <Text file={data} json={json} />;
}

function Text({ file, json }: { file: FileText; json: boolean }) {
  const text = useMemo(() => (json ? indentJson(file.text) : file.text), [file.text, json]);
  const pages = useMemo(() => pagesOf(text), [text]);
  const [shown, setShown] = useState(1);
  return (
    <div className={`px-5 py-4 ${MONOSPACE}`}>
      <PlainLayout pages={pages.slice(0, shown)} />
      <TextEnd
        rest={text.length - shown * CHUNK}
        isCut={file.isCut}
        onMore={() => setShown(shown + 1)}
      />
    </div>
  );
}
