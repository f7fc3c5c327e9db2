// Claude Code attaches the file that a prompt names as "@path", tools or no tools. Versions before
// 2.1.248 can't be told not to, so they are shown a record without any "@".

const FIRST_VERBATIM_VERSION = "2.1.248";
/** The full-width sign: a model reads it as "@", Claude Code doesn't. */
const HARMLESS_AT = "＠";

/** `version` is the first line of `claude --version`; one that can't be read counts as old. */
export function takesPromptsVerbatim(version: string | null): boolean {
  const [number] = /\d+\.\d+\.\d+/.exec(version ?? "") ?? ["0"];
  return number.localeCompare(FIRST_VERBATIM_VERSION, "en", { numeric: true }) >= 0;
}

export const withoutMentions = (text: string): string => text.replaceAll("@", HARMLESS_AT);

/** Gives an answer its signs back, so that quotes and addresses are those of the record. */
export const withSignsRestored = <Answer>(answer: Answer): Answer =>
  JSON.parse(JSON.stringify(answer).replaceAll(HARMLESS_AT, "@")) as Answer;
