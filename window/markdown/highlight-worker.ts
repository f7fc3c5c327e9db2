// Colours code beside the window's own thread: a language's first piece takes some hundred milliseconds.
import { code as highlighter, type HighlightResult } from "@streamdown/code";

export type Line = HighlightResult["tokens"][number];

export interface HighlightRequest {
  code: string;
  language: string;
  /** More of the code is on its way. */
  isIncomplete: boolean;
  /** The first line that is asked for. */
  from: number;
}

type Options = Parameters<typeof highlighter.highlight>[0];
const themes: Options["themes"] = ["one-light", "one-dark-pro"];

self.addEventListener("message", ({ data, ports }: MessageEvent<HighlightRequest>) => {
  const { code, isIncomplete, from } = data;
  const answer = ({ tokens }: HighlightResult) => ports[0]!.postMessage(tokens.slice(from), []);
  const language = data.language as Options["language"];
  const known = highlighter.highlight({ code, language, themes, isIncomplete }, answer);
  if (known) answer(known);
});
