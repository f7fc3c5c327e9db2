// What a long recording costs the host on its way to the backend. With seconds, the line is so slow
// that the upload takes about that long.
// Run: npm run bench -- recording [megabytes] [seconds]
import { mkdtempSync, openAsBlob, rmSync, truncateSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { createBackendClient, createBackendTranscriber } from "#backend";
import { probeDurationMs } from "#records";
import { t } from "#test/english";
import { wavHeader } from "#test/samples/recording";
import { ACCESS_KEY, StandInBackend } from "#test/stand-in-backend";
import { watched } from "./helpers/watched.ts";

const [megabytes = 500, seconds = 0] = process.argv.slice(2).map(Number);
/**
 * Counted in decimal megabytes, so 500 makes 500,000,000 bytes of sound after the header.
 */
const size = megabytes * 1e6;
const folder = mkdtempSync(join(tmpdir(), "kestrilon-recording-"));
const file = { name: "long.wav", mime: "audio/wav", path: join(folder, "long.wav") };
writeFileSync(file.path, wavHeader(size));
// Extends the file with zero bytes to its full length, 44 of them for the header, without building
// the sound in memory.
truncateSync(file.path, size + 44);

await using backend = await StandInBackend.start();
// 500 megabytes in 50 seconds give 10,000,000 bytes a second. Without seconds the division by zero
// gives Infinity.
backend.bytesPerSecond = size / seconds;
const client = createBackendClient(backend.origin, { region: "global", t });
const accessKey = async () => ACCESS_KEY;
const transcriber = createBackendTranscriber({ client, accessKey, t, log: console.log });
const recording = {
  bytes: await openAsBlob(file.path),
  filename: file.name,
  mime: file.mime,
  probeDurationMs: () => probeDurationMs(file),
};
const nothing = async () => {};
/**
 * Reports no earlier progress and forgets what it is told, so the transcription has nothing to
 * resume.
 */
const state = { read: async () => null, write: nothing, complete: nothing, clear: nothing };

await client.probe();
/**
 * Taken after the probe, so that the first contact with the backend is not counted as a cost of
 * the recording.
 */
const before = process.memoryUsage.rss();
let most = before;
/**
 * Looks every 20 ms, and only when the event loop is free, so a short peak in between can be
 * missed.
 */
const gauge = setInterval(() => (most = Math.max(most, process.memoryUsage.rss())), 20);
await watched(`${megabytes} MB (yardstick: 50 ms held)`, () =>
  transcriber.transcribe(recording, { state }),
);
clearInterval(gauge);
console.log(
  `memory added, the stand-in's included: ${Math.round((most - before) / 1e6)} MB (yardstick: 100)`,
);
console.log(
  `uploads: ${backend.asked("upload").length}, told to last`,
  backend.asked("start")[0]?.body,
);
rmSync(folder, { recursive: true });
