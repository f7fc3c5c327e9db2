import { readFileSync } from "node:fs";
import { setLocaleResolver } from "#language";
import { secondsOf } from "./duration.ts";
import type { FilePortion, FileTask } from "./file-tasks.ts";
import { type ParsedDoc, parseFile } from "./parse-file.ts";
import { previewReader } from "./preview.ts";
import { serveTasks } from "./serve-tasks.ts";

// The process in which files are read.
serveTasks(async function* (task: FileTask) {
  if (task.kind === "duration") return (await secondsOf(task.file.path)) ?? 0;
  const { kind, file, settings, locale } = task;
  setLocaleResolver(() => locale);
  const bytes = "bytes" in file ? file.bytes : readFileSync(file.path);
  if (kind === "preview") {
    const preview = await previewReader(file.name)!(bytes, file.name);
    return new TextEncoder().encode(JSON.stringify(preview));
  }
  const result = await parseFile({ name: file.name, mime: file.mime, bytes }, settings);
  if (!result.ok) return result;
  // An export holds thousands of conversations, a table millions of rows: the host takes them in as it
  // finds the time.
  yield* portions(result.docs);
  return { ok: true, docs: [] };
});

function* portions(docs: ParsedDoc[]): Generator<FilePortion> {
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
