/** A longer text is shown as it is. */
const JSON_FORMAT_LIMIT = 5_000_000;
/** Deep nesting multiplies a text's length; beyond this many characters it is left as it is. */
const LONGEST_RESULT = 40_000_000;

/** A string, an empty container, a mark, or any other value. */
const TOKEN = /"[^"\\]*(?:\\.[^"\\]*)*"|\{\s*\}|\[\s*\]|[{}[\],:]|[^\s{}[\],:]+/g;

/**
 * Indents JSON by two spaces and changes nothing but white space: parsing and printing would round long
 * numbers and reorder keys. A text that is no JSON stays as it is.
 */
export function indentJson(text: string): string {
  if (text.length > JSON_FORMAT_LIMIT || !isJson(text)) return text;
  let result = "";
  let depth = 0;
  const line = () => `\n${"  ".repeat(depth)}`;
  for (const [token] of text.matchAll(TOKEN)) {
    if (token === "{" || token === "[") {
      depth++;
      result += token + line();
    } else if (token === "}" || token === "]") {
      depth--;
      result += line() + token;
    } else if (token === ",") result += token + line();
    else if (token === ":") result += ": ";
    else result += /^[{[]/.test(token) ? token.replace(/\s+/, "") : token;
    if (result.length > LONGEST_RESULT) return text;
  }
  return result;
}

function isJson(text: string): boolean {
  try {
    JSON.parse(text);
    return true;
  } catch {
    return false;
  }
}
