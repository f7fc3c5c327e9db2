import { existsSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { reloadConfig } from "#configuration";
import { openTestStore } from "#test/samples/store";
import { afterEach, beforeEach, expect, test } from "vitest";
import {
  blobPath,
  createSource,
  ensureThumb,
  holdBlobs,
  readBlob,
  readTranscript,
  releaseBlobs,
  saveBlob,
  saveBlobFile,
  setImageThumbnailer,
  setTranscriber,
  thumbOf,
  transcribeSource,
  type Transcriber,
  wipeBlobs,
} from "../index.ts";

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "originals-"));
  reloadConfig({ KESTRILON_LOCAL_MODE: "1", KESTRILON_BLOB_DIR: join(folder, "blobs") });
});
afterEach(() => {
  setTranscriber(null);
  setImageThumbnailer(null);
  rmSync(folder, { recursive: true });
});

const bytes = (text: string) => new TextEncoder().encode(text);
const stored = () => readdirSync(join(folder, "blobs")).toSorted();
const meta = { filename: "a.mp3", mime: "audio/mpeg" };
const transcript = { text: "hi", sentences: [], provider: "test" };

test("the same content is kept once per extension, from memory or from a file", async () => {
  const { uri, sha1 } = saveBlob(bytes("x"), "Report.PDF");
  expect(uri).toBe(`${sha1}.pdf`);
  const upload = join(folder, "upload");
  writeFileSync(upload, "x");
  expect(await saveBlobFile(upload, "copy.pdf")).toEqual({ uri, sha1 });
  expect(existsSync(upload)).toBe(false);
  writeFileSync(upload, "x");
  expect((await saveBlobFile(upload, "notes.markdown1")).uri).toBe(sha1);
  expect(stored()).toEqual([sha1, uri]);
});

test("a file that a power cut left short is written again", () => {
  const { uri } = saveBlob(bytes("whole"), "a.txt");
  writeFileSync(blobPath(uri), "who");
  saveBlob(bytes("whole"), "a.txt");
  expect(Buffer.from(readBlob(uri)!).toString()).toBe("whole");
});

test("an original goes with its last record, and its side files with it", async () => {
  const store = openTestStore();
  const { uri } = saveBlob(bytes("x"), "a.png");
  setImageThumbnailer(async () => ({ bytes: bytes("small"), mime: "image/jpeg" }));
  await ensureThumb(blobPath(uri), bytes("x"), "image/png");
  expect(readFileSync(thumbOf(blobPath(uri))!, "utf8")).toBe("small");

  const sourceId = createSource(store, { kind: "image", uri });
  expect(releaseBlobs(store, [uri])).toBe(0);
  store.sources.update(sourceId, { uri: null });
  const free = holdBlobs([uri]);
  expect(releaseBlobs(store, [uri])).toBe(0);
  free();
  expect(releaseBlobs(store, [uri, uri, null])).toBe(1);
  expect(stored()).toEqual([]);
});

test("an address that leaves the folder is missing", () => {
  const outside = join(folder, "private.txt");
  writeFileSync(outside, "x");
  saveBlob(bytes("y"), "y");
  expect(readBlob("../private.txt")).toBeNull();
  expect(releaseBlobs(openTestStore(), ["../private.txt", outside, "..", "."])).toBe(0);
  expect(existsSync(outside)).toBe(true);
  expect(wipeBlobs()).toBe(1);
});

test("a recording is transcribed once, and an interrupted transcription goes on", async () => {
  const { uri } = saveBlob(bytes("sound"), "a.mp3");
  await expect(transcribeSource(uri, meta)).rejects.toThrow("转写服务未配置");

  const seen: unknown[] = [];
  const failing: Transcriber = {
    async transcribe(recording, { state }) {
      seen.push(await recording.bytes.text(), recording.ref, await state.read());
      await state.write({ step: 1 });
      throw new Error("offline");
    },
  };
  setTranscriber(failing);
  await expect(transcribeSource(uri, { ...meta, sourceId: "s" })).rejects.toThrow("offline");
  setTranscriber({
    async transcribe(_, { state }) {
      seen.push(await state.read());
      await state.clear();
      return transcript;
    },
  });
  expect(await transcribeSource(uri, meta)).toEqual(transcript);
  expect(seen).toEqual(["sound", "source:s", null, { step: 1 }]);
  setTranscriber(failing);
  expect(await transcribeSource(uri, meta)).toEqual(transcript);
  expect(stored()).toEqual([uri, `${uri}.transcript.json`]);
});

test("no transcript is written for a recording that was deleted meanwhile", async () => {
  const { uri } = saveBlob(bytes("sound"), "a.mp3");
  setTranscriber({
    async transcribe(_, { state }) {
      releaseBlobs(openTestStore(), [uri]);
      await state.write({});
      await state.complete(transcript);
      return transcript;
    },
  });
  await transcribeSource(uri, meta);
  expect(readTranscript(uri)).toBeNull();
  expect(stored()).toEqual([]);
  await expect(transcribeSource(uri, meta)).rejects.toThrow("录音原件不在原位");
});
