import { listOf, isObject, shorten } from "#text";
import { revealMarks, textIn } from "#window/chats";
import { relativeToCwd } from "#window/lib";

/** The fields that tell most about a call, the best first. */
const SUMMARY_KEYS = [
  "description",
  "command",
  "cmd",
  "file_path",
  "path",
  "pattern",
  "query",
  "url",
  "prompt",
  "content",
  "userQuote",
];

const LINE_LENGTH = 200;

/** Reads no further than the line is long: the text may be a whole file. */
function oneLine(text: string): string {
  let line = "";
  for (const [piece] of text.matchAll(/\s+|\S{1,200}/g)) {
    line += piece.trim() || (line && " ");
    if (line.length > LINE_LENGTH) break;
  }
  return revealMarks(shorten(line.trimEnd(), LINE_LENGTH));
}

/** A command may come as a list of its arguments. */
const wordsIn = (value: unknown) =>
  textIn(
    Array.isArray(value) && value.every((word) => typeof word === "string")
      ? value.join(" ")
      : value,
  );

/** What a call is about, in one line. */
export function toolSummary(input: unknown, cwd: string): string {
  /** Of a whole path only the working folder would be in sight, which by itself tells nothing. */
  function inFolder(text = ""): string {
    const line = oneLine(text);
    return relativeToCwd(cwd, line) ?? line;
  }
  if (!isObject(input))
    return oneLine(textIn(input) ?? listOf(input).map(textIn).find(Boolean) ?? "");
  const named = SUMMARY_KEYS.map((key) => inFolder(wordsIn(input[key]))).find(Boolean);
  if (named) return named;
  const paths = listOf(input["changes"]).flatMap(
    (change) => (isObject(change) && textIn(change["path"])) || [],
  );
  return (
    paths.map(inFolder).join(", ") || oneLine(Object.values(input).map(textIn).find(Boolean) ?? "")
  );
}
