import { basename } from "node:path";
import type { SessionTurn } from "#api";
import { isObject } from "#text";
import { readJsonl } from "./jsonl.ts";
import { blockTexts, describeLines, saidIn, textOf, timeOf, type CliSession } from "./session.ts";

/** The names that Codex lists its threads by, by their ids. */
export type CodexTitles = ReadonlyMap<string, string>;

/** An index that is missing or can't be read names no thread. */
export async function readCodexTitles(indexPath: string): Promise<CodexTitles> {
  const titles = new Map<string, string>();
  try {
    for await (const { value } of readJsonl(indexPath)) {
      const [id, name] = [textOf(value["id"]), textOf(value["thread_name"])];
      if (id && name) titles.set(id, name);
    }
  } catch {
    titles.clear();
  }
  return titles;
}

const mayHoldText = (line: Buffer) =>
  line.includes('"type":"session_meta"') ||
  (line.includes('"type":"response_item"') && line.includes('"type":"message"'));

function idInName(path: string): string {
  const name = basename(path, ".jsonl");
  return /[\da-f]{8}(-[\da-f]{4}){3}-[\da-f]{12}$/i.exec(name)?.[0] ?? name;
}

export async function parseCodexSession(
  path: string,
  titles: CodexTitles,
  signal?: AbortSignal,
): Promise<CliSession | null> {
  let meta: { id: string | null; cwd: string | null; startedAt: number } | undefined;
  const lines: SessionTurn[] = [];
  for await (const { lineNo, value } of readJsonl(path, mayHoldText, signal)) {
    const { type, payload } = value;
    if (!isObject(payload)) continue;
    const ts = timeOf(value["timestamp"]);
    // A session that was resumed tells of itself again.
    if (type === "session_meta" && !meta?.id)
      meta = {
        id: textOf(payload["id"]),
        cwd: textOf(payload["cwd"]),
        startedAt: timeOf(payload["timestamp"]) || ts,
      };

    const { role, content } = payload;
    if (type !== "response_item" || payload["type"] !== "message") continue;
    if (role !== "user" && role !== "assistant") continue;
    const text = saidIn(role, blockTexts(content, "input_text", "output_text", "text").join("\n"));
    if (text) lines.push({ id: String(lineNo), ts, role, text });
  }
  const told = describeLines(lines);
  if (!told) return null;
  const id = meta?.id ?? idInName(path);
  const startedAt = meta?.startedAt || told.startedAt;
  return {
    ...told,
    kind: "codex",
    id,
    cwd: meta?.cwd ?? null,
    startedAt,
    title: titles.get(id) ?? told.title,
  };
}
