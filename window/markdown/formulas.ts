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
    (prose, isHtml) =>
      isHtml
        ? prose
        : prose.replace(BETWEEN_SIGNS, (found) => (isFormula(found) ? literal(found) : found)),
  );
}

// A citation, and a formula in \[…\], whose end is still on its way.
const OPEN_MARK = /\[\[(?:e|ev|ev:[\w-]*\]?)?$/;
const OPEN_FORMULA = /\\\[(?:(?!\\\])[^])*$/;

const asText = (formula: string) =>
  (isFormula(formula) ? literal(formula) : formula).replaceAll("\\[", "&#91;");

/**
 * The renderer completes what is open at the end of a growing text, and takes each open bracket for a link: a
 * citation waits until it is whole, and a formula stands as it is written.
 */
export function keepOpenEnd(text: string): string {
  return mapProse(
    text,
    (part) => part.includes("["),
    (prose, isHtml) =>
      // Behind a lone backtick, code may be on its way.
      prose.replace(/^[^`]*/, (words) => {
        const whole = words.replace(OPEN_MARK, "");
        return isHtml ? whole : whole.replace(OPEN_FORMULA, asText);
      }),
  );
}
