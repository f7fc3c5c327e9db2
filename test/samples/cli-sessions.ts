// Session files as the newest releases of the two coding agents write them, as far as anybody reads them.
import { mkdirSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";

type Role = "user" | "assistant";

/** So many seconds after the beginning of March 2026, unless another beginning is given. */
export const stamp = (second: number, from = Date.UTC(2026, 2, 1)) =>
  new Date(from + second * 1000).toISOString();

/** `content` is a text or the blocks of a message. What no user typed goes by another `origin`, or by none. */
export function claudeLine(
  second: number,
  role: Role,
  content: string | object[],
  more: object = {},
) {
  const blocks =
    role === "assistant" && typeof content === "string"
      ? [{ type: "text", text: content }]
      : content;
  return {
    isSidechain: false,
    type: role,
    message: { role, content: blocks },
    ...(role === "user" && typeof content === "string" && TYPED),
    uuid: `u${second}`,
    timestamp: stamp(second),
    ...more,
  };
}

const TYPED = { origin: { kind: "human" }, promptSource: "typed" };

/** What somebody says while Claude Code works. */
export const claudeMeanwhile = (second: number, prompt: string, kind = "human") => ({
  isSidechain: false,
  attachment: { type: "queued_command", prompt, commandMode: "prompt", origin: { kind } },
  type: "attachment",
  uuid: `u${second}`,
  timestamp: stamp(second),
});

/** How Claude Code marks a longer text that was pasted. */
export const pasted = (text: string) =>
  `\n\n<pasted_content id="1a2b">\n${text}\n</pasted_content id="1a2b">\n\n`;

/** Texts of one message, each by the user unless it names another author; older releases name none. */
export function codexLine(
  second: number,
  role: Role | "developer",
  ...texts: (string | { text: string; by: string | undefined })[]
) {
  const parts = texts.map((part) => (typeof part === "string" ? { text: part, by: "user" } : part));
  const type = role === "assistant" ? "output_text" : "input_text";
  return {
    timestamp: stamp(second),
    type: "response_item",
    payload: {
      type: "message",
      role,
      content: parts.map(({ text }) => ({ type, text })),
      ...(role !== "assistant" && {
        internal_chat_message_metadata_passthrough: {
          content_item_metadata: parts.map(({ by }) => ({ provenance: { type: by } })),
        },
      }),
    },
  };
}

export const codexMeta = (id: string, cwd: string, source: string | object = "cli") => ({
  timestamp: stamp(0),
  type: "session_meta",
  payload: { id, timestamp: stamp(0), cwd, source },
});

export const jsonl = (lines: object[]) => lines.map((line) => `${JSON.stringify(line)}\n`).join("");

/** Writes a file below a home folder, and gives its path. */
export function writeLines(home: string, file: string, lines: object[]): string {
  const path = join(home, file);
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, jsonl(lines));
  return path;
}
