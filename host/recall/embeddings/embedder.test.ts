import { spawn } from "node:child_process";
import { getEventListeners } from "node:events";
import { mkdtempSync, rmSync } from "node:fs";
import { readFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, expect, onTestFinished, test } from "vitest";
import { openTestStore } from "#test/samples/store";
import { putSmallModel, smallModelFiles } from "#test/small-model";
import { createLocalEmbedder, type LocalEmbedder } from "./embedder.ts";
import { cosineSimilarity, embedSemanticMembers, type MemberText } from "./member-vectors.ts";

const cacheDir = mkdtempSync(join(tmpdir(), "embedder-"));
const options = { cacheDir, files: smallModelFiles(), allowDownload: false };
let embedder: LocalEmbedder;

beforeAll(() => {
  putSmallModel(cacheDir);
  embedder = createLocalEmbedder(options);
});

afterAll(async () => {
  await embedder.close();
  rmSync(cacheDir, { recursive: true });
});

test.each([false, true])(
  "texts of one meaning are near, whatever their words (WebAssembly: %s)",
  async (withoutNative) => {
    const embedder = createLocalEmbedder({ ...options, withoutNative });
    onTestFinished(embedder.close);
    const [kiln, furnace, ocean] = await embedder.embed(["kiln", "Furnace", "the ocean"]);
    expect(cosineSimilarity(kiln!, furnace!)).toBeGreaterThan(0.9);
    expect(cosineSimilarity(kiln!, ocean!)).toBeLessThan(0.1);
    expect(Math.hypot(...kiln!)).toBeCloseTo(1);
    expect(kiln).toHaveLength(384);
  },
);

test("what is beyond the model's limit counts in a passage only", async () => {
  const text = `${"kiln ".repeat(125)}. ${"The sea. ".repeat(20)}`;
  const [sea] = await embedder.embed(["The sea."]);
  const [whole] = await embedder.embed([text]);
  const [pieces, short] = await embedder.embedPassages([text, "kiln"]);
  const nearest = Math.max(...pieces!.map((piece) => cosineSimilarity(piece, sea!)));
  expect(cosineSimilarity(whole!, sea!)).toBeLessThan(0.1);
  expect(nearest).toBeGreaterThan(0.9);
  expect([pieces!.length, short!.length]).toEqual([2, 1]);
});

test("a question comes before passages that are being read", async () => {
  const answered: string[] = [];
  const passage = Array.from({ length: 600 }, (_, n) => `Rain ${n}. `).join("");
  const passages = embedder.embedPassages([passage, passage]).then(() => answered.push("passages"));
  const question = embedder.embedPassages(["sea"], { urgent: true });
  await Promise.all([passages, question.then(() => answered.push("question"))]);
  expect(answered).toEqual(["question", "passages"]);
});

test("a text that can't be read fails alone, too many at once fail before anything is read", async () => {
  const good = embedder.embed(["rain"]);
  await expect(embedder.embed(["hm"])).rejects.toThrow("embedding_inference_failed");
  await expect(embedder.embed(["x".repeat(8193)])).rejects.toThrow("embedding_inference_failed");
  await expect(embedder.embed(Array(9).fill("a"))).rejects.toThrow("embedding_batch_limit");
  expect(await good).toHaveLength(1);
  expect(await embedder.embed([])).toEqual([]);
});

test("a closed embedder fails what it still had to do, and a broken model is no endless wait", async () => {
  const { signal } = new AbortController();
  const closing = createLocalEmbedder({ ...options, signal });
  await closing.warm();
  const unanswered = closing.embed(["rain"]).catch((error: Error) => error.message);
  await new Promise(setImmediate);
  await closing.close();
  expect(await unanswered).toBe("embedding_worker_stopped");
  await expect(closing.embed(["rain"])).rejects.toThrow("embedding_closed");
  // A library that stays open for weeks outlives many embedders.
  expect(getEventListeners(signal, "abort")).toEqual([]);

  const broken = createLocalEmbedder({ ...options, workerPath: "./nothing-here.mjs" });
  onTestFinished(() => broken.close());
  await expect(broken.warm()).rejects.toThrow("embedding_worker_stopped");
});

test.runIf(process.platform === "linux")(
  "a host that is killed while the model reads leaves no process behind",
  async () => {
    const script = `
    import { subscribe } from "node:diagnostics_channel";
    import { createLocalEmbedder } from "#recall";
    let child;
    subscribe("child_process", (started) => (child = started.process));
    const embedder = createLocalEmbedder(${JSON.stringify(options)});
    await embedder.warm();
    void embedder.embedPassages(["Rain. ".repeat(1000)]);
    process.stdout.write(String(child.pid), () => process.kill(process.pid, "SIGKILL"));`;
    const host = spawn(process.execPath, ["--input-type=module", "-e", script]);
    const pid = (await host.stdout.toArray()).join("");
    expect(pid).toMatch(/^\d+$/);
    // Where nobody collects it, an ended process stays listed as a zombie.
    const state = () => readFile(`/proc/${pid}/stat`, "utf8").catch(() => ") Z");
    await expect.poll(state, { timeout: 10_000 }).toContain(") Z");
  },
);

function member(id: string, text: string, contentVersion = "1"): MemberText {
  return { ref: { kind: "node", id }, text, contentVersion, policyVersion: "p" };
}

test("a member is embedded again only when its text or version has changed", async () => {
  const store = openTestStore();
  const texts: string[] = [];
  const counting = {
    embed: (batch: readonly string[]) => {
      texts.push(...batch);
      return embedder.embed(batch);
    },
  };
  const members = ["rain", "sea", "kiln", "bike", "doctor"].map((text) => member(text, text));
  const progress: number[][] = [];
  const onBatch = (...step: number[]) => progress.push(step);
  const first = await embedSemanticMembers(store, members, counting, { onBatch });
  expect(progress).toEqual([
    [4, 5],
    [5, 5],
  ]);
  texts.length = 0;
  const changed = [
    ...members.slice(0, 3),
    member("bike", "bicycle"),
    member("doctor", "doctor", "2"),
  ];
  const second = await embedSemanticMembers(store, changed, counting);
  expect(texts).toEqual(["bicycle", "doctor"]);
  expect(cosineSimilarity(first.get("node:sea")!, second.get("node:sea")!)).toBeCloseTo(1);

  const stale = embedSemanticMembers(store, [member("a", "rain")], embedder, {
    isCurrent: () => false,
  });
  await expect(stale).rejects.toThrow("embedding_input_changed");
});
