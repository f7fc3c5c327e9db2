import { once } from "node:events";
import { readFileSync } from "node:fs";
import { parentPort, type Transferable, workerData } from "node:worker_threads";
import { setLocaleResolver } from "#language";
import { secondsOf } from "./duration.ts";
import type { FileAnswer, FileTask } from "./file-tasks.ts";
import { type ParsedDoc, parseFile } from "./parse-file.ts";
import { previewReader } from "./preview.ts";

// Runs beside the host for one file, so that no file can hold the host up or take its memory.
const task = workerData as FileTask;
if (task.kind === "duration") answer({ result: (await secondsOf(task.file.path)) ?? 0 });
else await read(task);
parentPort!.close();

async function read({ kind, file, settings, locale }: Exclude<FileTask, { kind: "duration" }>) {
  setLocaleResolver(() => locale);
  const bytes = "bytes" in file ? file.bytes : readFileSync(file.path);
  if (kind === "preview") {
    const preview = await previewReader(file.name)!(bytes, file.name);
    const result = new TextEncoder().encode(JSON.stringify(preview));
    answer({ result }, [result.buffer]);
    return;
  }
  const result = await parseFile({ name: file.name, mime: file.mime, bytes }, settings);
  if (result.ok) {
    // An export holds thousands of conversations, a table millions of rows: the host takes them in as it
    // finds the time.
    for (const portion of portions(result.docs)) {
      answer(portion);
      await once(parentPort!, "message");
    }
  }
  answer({ result: result.ok ? { ok: true, docs: [] } : result });
}

function answer(message: FileAnswer, transferred: Transferable[] = []): void {
  parentPort!.postMessage(message, transferred);
}

function* portions(docs: ParsedDoc[]): Generator<FileAnswer> {
  const most = 1_000_000;
  let portion: ParsedDoc[] = [];
  let length = 0;
  for (const doc of docs) {
    const { text } = doc;
    portion.push({ ...doc, text: text.slice(0, most) });
    length += text.length;
    if (length < most) continue;
    yield { docs: portion };
    portion = [];
    length = 0;
    for (let at = most; at < text.length; at += most) yield { text: text.slice(at, at + most) };
  }
  if (portion.length > 0) yield { docs: portion };
}
