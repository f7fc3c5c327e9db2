import type { ExportBundle } from "#api";
import { renderMarkdown, type ExportWords } from "./render.ts";

export interface RenderJob {
  /** The route's answer as it came. */
  answer: ArrayBuffer;
  words: ExportWords;
}

addEventListener("message", ({ data: { answer, words } }: MessageEvent<RenderJob>) => {
  const bundle = JSON.parse(new TextDecoder().decode(answer)) as ExportBundle;
  postMessage(new Blob([renderMarkdown(bundle, words)]));
});
