import type { ExportBundle } from "#api";
import { render, type ExportFormat, type ExportWords } from "./render.ts";

export interface RenderJob {
  /** The route's answer as it came. */
  answer: ArrayBuffer;
  format: ExportFormat;
  words: ExportWords;
}

addEventListener("message", ({ data: { answer, format, words } }: MessageEvent<RenderJob>) => {
  const bundle = JSON.parse(new TextDecoder().decode(answer)) as ExportBundle;
  postMessage(new Blob([render(bundle, format, words)]));
});
