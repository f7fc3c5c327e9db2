// Colours code beside the window's own thread: a language's first piece takes some hundred milliseconds.
import {
  bundledLanguages,
  createHighlighter,
  type BundledLanguage,
  type GrammarState,
  type ThemedToken,
} from "shiki";
import { createJavaScriptRegexEngine } from "shiki/engine/javascript";

export type Line = ThemedToken[];

export interface HighlightRequest {
  code: string;
  language: string;
  /** The first line that is asked for. */
  from: number;
}

/** A longer line has no colours: some grammars take quadratic time, and all other code waits. */
const LONGEST_LINE = 5000;

const highlighter = createHighlighter({
  themes: ["one-light", "one-dark-pro"],
  langs: [],
  engine: createJavaScriptRegexEngine({ forgiving: true }),
});

/** The grammar's state behind a text's complete lines, from which a longer version of the text goes on. */
interface Place {
  language: string;
  text: string;
  state: GrammarState | undefined;
}
let places: Place[] = [];

async function colour({ code, language, from }: HighlightRequest): Promise<Line[]> {
  const { codeToTokens, loadLanguage } = await highlighter;
  const lang = language.toLowerCase() as BundledLanguage;
  if (!(lang in bundledLanguages)) return code.split("\n").slice(from).map(plainLine);
  await loadLanguage(lang);
  const read = (text: string, state: GrammarState | undefined) =>
    codeToTokens(text, {
      lang,
      themes: { light: "one-light", dark: "one-dark-pro" },
      grammarState: state,
      tokenizeTimeLimit: 0, // On a busy computer the rest of a line would get one colour, for good.
      tokenizeMaxLineLength: LONGEST_LINE,
    });

  const asked = code.split("\n").slice(0, from).join("\n") + (from ? "\n" : "");
  const known = places.find((place) => place.language === lang && place.text === asked);
  const begin = known ? asked.length : 0;
  const end = code.lastIndexOf("\n") + 1;
  const complete = end > begin ? read(code.slice(begin, end), known?.state) : null;
  const state = complete?.grammarState ?? known?.state;
  places = [{ language: lang, text: code.slice(0, end), state }, ...places].slice(0, 4);
  const lines = [
    ...(complete?.tokens.slice(0, -1) ?? []), // Behind the last line break nothing stands yet.
    ...read(code.slice(end), state).tokens,
  ];
  return known ? lines : lines.slice(from);
}

const plainLine = (content: string): Line => [{ content, offset: 0 }];

self.addEventListener("message", ({ data, ports }: MessageEvent<HighlightRequest>) => {
  colour(data).then(
    (lines) => ports[0]!.postMessage(lines, []),
    (error: unknown) => console.error("[kestrilon] Code stays without colours:", error),
  );
});
