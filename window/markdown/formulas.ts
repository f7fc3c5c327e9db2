import { mapProse } from "./prose.ts";

// $$…$$, \[…\], \(…\) and $…$, but neither two prices in a line nor two cells of a table.
const FORMULA =
  /\$\$[^$]+\$\$|\\\[(?:(?!\\\[)[^])+?\\\]|\\\((?:(?!\\\()[^\n])+?\\\)|\$(?=\S)[^$\n|]+(?<=\S)\$(?!\d)/g;
/** Brackets and dollars stand around other things too. */
const TEX = /\\[a-z{]|[\^=]|_\{/i;

const literal = (text: string) =>
  text.replace(/[!-/:-@[-`{-~]/g, String.raw`\$&`).replace(/ *\n/g, "\\\n");

/** Shows formulas as they are written: Markdown would take away their backslashes and line breaks. */
export function keepFormulas(text: string): string {
  return mapProse(
    text,
    (part) => /\$|\\[[(]/.test(part),
    (prose) =>
      prose.replace(FORMULA, (formula) =>
        TEX.test(formula) && !formula.includes("[[ev:") ? literal(formula) : formula,
      ),
  );
}
