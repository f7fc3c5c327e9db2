import { useEffect, useRef, useState } from "react";
import type { HighlightRequest, Line } from "./highlight-worker.ts";

export interface ColouredCode {
  code: string;
  lines: Line[];
}

/** Longer code has no colours: its pieces would hold the window while they are drawn. */
const MOST_COLOURED = 200_000;

let worker: Worker | undefined;

function startWorker(): Worker {
  return new Worker(new URL("./highlight-worker.ts", import.meta.url), { type: "module" });
}

/** Answers with the coloured lines, unless the returned function is called before. */
function highlight(request: HighlightRequest, answer: (lines: Line[]) => void): () => void {
  worker ??= startWorker();
  const { port1, port2 } = new MessageChannel();
  port1.addEventListener("message", ({ data }: MessageEvent<Line[]>) => {
    port1.close();
    answer(data);
  });
  port1.start();
  worker.postMessage(request, [port2]);
  return () => port1.close();
}

/** The code in colours, or its beginning while the rest is on its way; null before anything is known. */
export function useColours(code: string, language: string): ColouredCode | null {
  const latest = useRef<ColouredCode>(null);
  const [coloured, setColoured] = useState<ColouredCode | null>(null);
  useEffect(() => {
    // Code can be read without colours too.
    if (!language || code.length > MOST_COLOURED || typeof Worker === "undefined") return undefined;
    const before = latest.current;
    // A line that is complete keeps its colours, whatever follows it.
    const settled = before && code.startsWith(before.code) ? before.code.split("\n").length - 1 : 0;
    return highlight({ code, language, from: settled }, (lines) => {
      latest.current = { code, lines: [...(before?.lines.slice(0, settled) ?? []), ...lines] };
      setColoured(latest.current);
    });
  }, [code, language]);
  return coloured && code.startsWith(coloured.code) ? coloured : null;
}
