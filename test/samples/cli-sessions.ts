// Session files as the two coding agents write them.
import { mkdirSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";

type Role = "user" | "assistant";

/** So many seconds after the beginning of March 2026, unless another beginning is given. */
export const stamp = (second: number, from = Date.UTC(2026, 2, 1)) =>
  new Date(from + second * 1000).toISOString();

/** `content` is a text or the blocks of a message. */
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
    type: role,
    message: { role, content: blocks },
    uuid: `u${second}`,
    timestamp: stamp(second),
    ...more,
  };
}

export function codexLine(second: number, role: Role | "developer", text: string) {
  const content = [{ type: role === "assistant" ? "output_text" : "input_text", text }];
  return {
    timestamp: stamp(second),
    type: "response_item",
    payload: { type: "message", role, content },
  };
}

export const codexMeta = (id: string, cwd: string) => ({
  timestamp: stamp(0),
  type: "session_meta",
  payload: { id, cwd },
});

export const jsonl = (lines: object[]) => lines.map((line) => `${JSON.stringify(line)}\n`).join("");

/** Writes a file below a home folder, and gives its path. */
export function writeLines(home: string, file: string, lines: object[]): string {
  const path = join(home, file);
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, jsonl(lines));
  return path;
}
