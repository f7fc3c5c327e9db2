import { readFileSync, statSync } from "node:fs";
import { extname } from "node:path";
import type { SessionEvent } from "#harness";
import { memoryToolBaseName, type MemoryAnswerNotice, type MemoryReadSet } from "#tools";
import { placeWithin, realpathDeep } from "../real-path.ts";
import type { RunEndEvent } from "./session-memory.ts";
import { parseMemoryToolOutput } from "./memory-refs.ts";

const STATUS = {
  "run/completed": "completed",
  "run/failed": "failed",
  "run/interrupted": "interrupted",
} as const;

/** What a run that has just ended answered, with the texts that it wrote, and which memories it read. */
export function answerNotice(
  log: readonly SessionEvent[],
  { sessionId, runId, type }: RunEndEvent,
  reads: MemoryReadSet,
  cwd: string,
): MemoryAnswerNotice {
  const status = STATUS[type];
  const events = eventsOfRun(log, runId);
  const afterTools = events.slice(events.findLastIndex(({ type }) => type === "tool/result") + 1);
  const final = afterTools.flatMap((event) =>
    status === "completed" &&
    event.type === "message/assistant" &&
    !event.interrupted &&
    event.text.trim() !== ""
      ? [event]
      : [],
  );
  const written = status === "completed" ? answerArtifacts(events, cwd) : [];
  return {
    sessionId,
    runId,
    status,
    messageId: final.at(-1)?.itemId ?? "",
    answerText: [...final.map(({ text }) => text), ...written].join("\n\n"),
    readNodeIds: [...reads.nodeIds],
    readEvidenceIds: [...reads.evidenceIds],
  };
}

/** Searched from the end of the log, since the run has only just ended. */
function eventsOfRun(log: readonly SessionEvent[], runId: string): SessionEvent[] {
  const isOfRun = (event: SessionEvent) => "runId" in event && event.runId === runId;
  const start = log.findLastIndex((event) => event.type === "run/started" && isOfRun(event));
  return start < 0 ? [] : log.slice(start).filter(isOfRun);
}

const TEXT_OUTPUTS = [".md", ".txt", ".csv", ".tsv", ".json", ".html"];
const MAX_FILES = 4;
const MAX_BYTES = 64_000;

/** The short texts that the run wrote into the working folder and reported as its output. */
function answerArtifacts(events: readonly SessionEvent[], cwd: string): string[] {
  const [start] = events;
  if (!start) return [];
  const reporting = new Set<string>();
  const texts = new Map<string, string>();
  for (const event of events) {
    if (event.type === "tool/call" && memoryToolBaseName(event.name) === "report_output") {
      reporting.add(event.callId);
    }
    if (event.type !== "tool/result" || event.isError || !reporting.has(event.callId)) continue;
    const { recorded, path } = parseMemoryToolOutput(event.output) ?? {};
    if (recorded !== true || typeof path !== "string") continue;
    // A file system's clock may lag a little behind.
    const written = writtenText(cwd, path, start.ts - 1000);
    if (written) texts.set(written.name, `[产出: ${written.name}]\n${written.text}`);
    if (texts.size === MAX_FILES) break;
  }
  return [...texts.values()];
}

function writtenText(cwd: string, asked: string, since: number) {
  try {
    const { path, inFolder: name } = placeWithin(realpathDeep(cwd), asked) ?? {};
    if (!path || !name || !TEXT_OUTPUTS.includes(extname(path).toLowerCase())) return null;
    const stats = statSync(path);
    if (!stats.isFile() || stats.size > MAX_BYTES || stats.mtimeMs < since) return null;
    const text = new TextDecoder("utf-8", { fatal: true }).decode(readFileSync(path));
    return text.trim() === "" || text.includes("\0") ? null : { name, text };
  } catch {
    return null;
  }
}
