import { basename } from "node:path";
import type { SessionTurn } from "#api";
import { isObject } from "#text";
import { readJsonl } from "./jsonl.ts";
import { blockTexts, describeLines, saidIn, textOf, timeOf, type CliSession } from "./session.ts";

/** Results of tools come as messages of the user. */
const mayHoldText = (line: Buffer) =>
  line.includes('"type":"assistant"') ||
  (line.includes('"type":"user"') &&
    (!line.includes('"type":"tool_result"') || line.includes('"type":"text"')));

/** Threads of sub-agents, injected lines and the summaries of compactions. */
const ASIDES = ["isSidechain", "isMeta", "isCompactSummary"];

export async function parseClaudeCodeSession(
  path: string,
  signal?: AbortSignal,
): Promise<CliSession | null> {
  let id: string | null = null;
  let cwd: string | null = null;
  const lines: SessionTurn[] = [];
  for await (const { lineNo, value } of readJsonl(path, mayHoldText, signal)) {
    const { type: role, message } = value;
    if (role !== "user" && role !== "assistant") continue;
    id ??= textOf(value["sessionId"]);
    cwd ??= textOf(value["cwd"]);
    if (ASIDES.some((flag) => value[flag] === true) || !isObject(message)) continue;

    const { content } = message;
    const text = saidIn(role, textOf(content) ?? blockTexts(content, "text").join("\n\n"));
    if (text)
      lines.push({
        id: textOf(value["uuid"]) ?? String(lineNo),
        ts: timeOf(value["timestamp"]),
        role,
        text,
      });
  }
  const told = describeLines(lines);
  return told && { ...told, kind: "claude-code", id: id ?? basename(path, ".jsonl"), cwd };
}
