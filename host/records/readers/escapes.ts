/** Many programs write "\u4e2d" for 中 into JSON, where no search would find it, and colours beside their words. */
export function withoutJsonEscapes(json: string): string {
  return json.replace(/\\(?:u001b\[[\d;]*m|u([\da-f]{4})|.)/gi, (escape, code = "0") => {
    const isColour = escape.length > "\\u4e2d".length;
    if (isColour) return "";
    const unit = Number.parseInt(code, 16);
    return unit < 0xa0 ? escape : String.fromCharCode(unit);
  });
}

/**
 * ANSI escape sequences in a log: colours, movements of the cursor, character sets, links and window titles.
 * They would hide the words beside them from search.
 */
// oxlint-disable-next-line no-control-regex -- control characters are what this is about
const TERMINAL_CODES = /\x1B(?:\[[\d;:?]*[A-Za-z]|[()][0AB]|\][^\x07\x1B\n]*(?:\x07|\x1B\\))/g;

export function withoutTerminalCodes(text: string): string {
  return text.replace(TERMINAL_CODES, "");
}
