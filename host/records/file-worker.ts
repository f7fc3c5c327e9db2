import { once } from "node:events";
import { readFileSync } from "node:fs";
import { parentPort, workerData } from "node:worker_threads";
import { setLocaleResolver } from "#language";
import type { FileAnswer, FileTask } from "./file-tasks.ts";
import { type ParsedDoc, parseFile } from "./parse-file.ts";
import { previewFile } from "./preview.ts";

// Runs beside the host for one file, so that no file can hold the host up or take its memory.
const { kind, file, settings, locale } = workerData as FileTask;
setLocaleResolver(() => locale);
const bytes = "bytes" in file ? file.bytes : readFileSync(file.path);

if (kind === "preview") {
  answer({ result: await previewFile(file.name, bytes) });
} else {
  const result = await parseFile({ name: file.name, mime: file.mime, bytes }, settings);
  if (result.ok) {
    // An export holds thousands of conversations: the host takes them in as it finds the time.
    for (const docs of portions(result.docs)) {
      answer({ docs });
      await once(parentPort!, "message");
    }
  }
  answer({ result: result.ok ? { ok: true, docs: [] } : result });
}
parentPort!.close();

function answer(message: FileAnswer): void {
  parentPort!.postMessage(message, []);
}

function* portions(docs: ParsedDoc[]): Generator<ParsedDoc[]> {
  let portion: ParsedDoc[] = [];
  let length = 0;
  for (const doc of docs) {
    portion.push(doc);
    length += doc.text.length;
    if (length < 1_000_000) continue;
    yield portion;
    portion = [];
    length = 0;
  }
  if (portion.length > 0) yield portion;
}
