import { mapProse } from "./prose.ts";

// $$…$$, \[…\], \(…\) and $…$, but neither two prices in a line nor two cells of a table.
const BETWEEN_SIGNS =
  /\$\$[^$]+\$\$|\\\[(?:(?!\\\[)[^])+?\\\]|\\\((?:(?!\\\()[^\n])+?\\\)|\$(?=\S)[^$\n|]+(?<=\S)\$(?!\d)/g;

/** The same signs stand around other things too. What holds a citation or an address is none. */
const isFormula = (text: string) =>
  /\\[a-z{]|[\^=]|_\{/i.test(text) && !/\[\[ev:|\uE200|:\/\//.test(text);

export const literal = (text: string) =>
  text.replace(/[!-/:-@[-`{-~]/g, String.raw`\$&`).replace(/ *\n/g, "\\\n");

/** Shows formulas as they are written: Markdown would take away their backslashes and line breaks. */
export function keepFormulas(text: string): string {
  return mapProse(
    text,
    (part) => part.match(BETWEEN_SIGNS)?.some(isFormula) ?? false,
    (prose) => prose.replace(BETWEEN_SIGNS, (found) => (isFormula(found) ? literal(found) : found)),
  );
}
