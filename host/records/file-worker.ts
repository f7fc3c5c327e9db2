import { readFileSync } from "node:fs";
import { parentPort, workerData } from "node:worker_threads";
import { setLocaleResolver } from "#language";
import type { FileTask } from "./file-tasks.ts";
import { parseFile } from "./parse-file.ts";
import { previewFile } from "./preview.ts";

// Runs beside the host for one file, so that no file can hold the host up or take its memory.
const { kind, file, settings, locale } = workerData as FileTask;
setLocaleResolver(() => locale);
const bytes = "bytes" in file ? file.bytes : readFileSync(file.path);
const result =
  kind === "parse"
    ? await parseFile({ name: file.name, mime: file.mime, bytes }, settings)
    : await previewFile(file.name, bytes);
parentPort?.postMessage(result, []);
