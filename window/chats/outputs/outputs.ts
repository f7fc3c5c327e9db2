import { restoredPath, type SessionHeader, type ToolItem, type TranscriptItem } from "#harness";
import { absolutePath, basenameOf, relativeToCwd, type DiffLine } from "#window/lib";
import { toolBaseName } from "../tool-calls.ts";
import { fileChangesOf, type FileChange, type OutputOp } from "./file-changes.ts";

/** Where a chat's agent works; a session's header is one. */
export type WorkingFolder = Pick<SessionHeader, "cwd" | "restorePaths">;

/** The call that did something to a file. */
interface Call {
  itemId: string;
  ts: number;
  tool: string;
}

/** A file that an agent wrote, changed, deleted or named. Its path is a label and a key, never opened as it stands. */
export interface OutputFile extends FileChange, Call {
  status: ToolItem["status"];
  /** Relative to the working folder for a file inside it, else absolute. */
  path: string;
  abs: string;
  inside: boolean;
  name: string;
}

export interface FileEdit extends Call {
  lines: DiffLine[];
}

export function outputsOfTool(item: ToolItem, { cwd, restorePaths }: WorkingFolder): OutputFile[] {
  const { id: itemId, ts, status } = item;
  return fileChangesOf(item).map((change) => {
    const abs = absolutePath(cwd, restoredPath(change.path, restorePaths));
    const relative = relativeToCwd(cwd, abs);
    const place = { abs, path: relative || abs, inside: Boolean(relative), name: basenameOf(abs) };
    return { ...change, ...place, itemId, ts, status, tool: toolBaseName(item.name) };
  });
}

/** The outputs of all calls but those that failed, were denied or were stopped. */
function outputsOf(items: readonly TranscriptItem[], folder: WorkingFolder): OutputFile[] {
  return items.flatMap((item) =>
    item.kind !== "tool" || item.isError || item.status === "failed" || item.status === "cancelled"
      ? []
      : outputsOfTool(item, folder),
  );
}

/** Every change made to one file, in order. */
export function editsOf(
  items: readonly TranscriptItem[],
  folder: WorkingFolder,
  path: string,
): FileEdit[] {
  return outputsOf(items, folder)
    .filter((output) => output.path === path)
    .flatMap(({ itemId, ts, tool, diffs = [] }) =>
      diffs.map((lines) => ({ itemId, ts, tool, lines })),
    );
}

const WEAKEST_FIRST: OutputOp[] = ["delete", "report", "edit", "write", "overwrite", "create"];

/** The strongest operation tells what happened to a file, the latest call when. */
function merged(earlier: OutputFile, later: OutputFile): OutputFile {
  const isStronger = WEAKEST_FIRST.indexOf(later.op) > WEAKEST_FIRST.indexOf(earlier.op);
  const { itemId, ts, status, title = earlier.title, note = earlier.note } = later;
  return { ...(isStronger ? later : earlier), itemId, ts, status, title, note };
}

/** One entry for each file that is still there. */
export function uniqueOutputs(
  items: readonly TranscriptItem[],
  folder: WorkingFolder,
): OutputFile[] {
  const files = new Map<string, OutputFile>();
  for (const output of outputsOf(items, folder)) {
    const earlier = files.get(output.abs);
    if (output.op === "delete") files.delete(output.abs);
    else files.set(output.abs, earlier ? merged(earlier, output) : output);
  }
  return [...files.values()];
}

export function tallyOutputs(outputs: readonly OutputFile[]) {
  const count = (...ops: OutputOp[]) => outputs.filter(({ op }) => ops.includes(op)).length;
  return {
    created: count("create", "write"),
    edited: count("edit", "overwrite"),
    reported: count("report"),
  };
}
