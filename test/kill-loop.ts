import { spawn } from "node:child_process";
import { once } from "node:events";
import { mkdirSync } from "node:fs";
import { join } from "node:path";
import { createInterface } from "node:readline";
import { setTimeout } from "node:timers/promises";
import type { UploadFile } from "#records";
import { openDatabase } from "#store";
import { openTestStore } from "./samples/store.ts";
import { readWindow } from "./reading-model.ts";

export type KillLoop = {
  /** Where the library grows. */
  folder: string;
  kills: number;
  /** One batch more is uploaded in each life of the program. */
  filesPerBatch: number;
  /** How long the model takes for a text, in milliseconds. */
  callTime: number;
  /** The moments at which the program is killed, in milliseconds after it has opened the library. */
  lifetime: () => number;
};

/** Lets a program take records in, kills it again and again, and at last lets it finish. */
export async function killLoop(loop: KillLoop): Promise<void> {
  const { folder, kills, filesPerBatch, callTime, lifetime } = loop;
  mkdirSync(join(folder, "blobs"), { recursive: true });
  const script = join(import.meta.dirname, "killed-queue.ts");
  for (let life = 1; life <= kills + 1; life++) {
    const args = [script, folder, life, filesPerBatch, callTime].map(String);
    const child = spawn(process.execPath, args, { stdio: ["ignore", "pipe", "inherit"] });
    const exit = once(child, "exit");
    const lines = createInterface(child.stdout);
    await Promise.race([once(lines, "line"), exit]);
    if (life <= kills) {
      await setTimeout(lifetime());
      child.kill("SIGKILL");
    }
    const [code, signal] = await exit;
    if (code !== 0 && signal !== "SIGKILL")
      throw new Error(`The program ended with ${code ?? signal}`);
  }
}

/** The files of a batch: every third one holds two conversations, the others up to three windows. */
export function recordFiles(batch: number, count: number): UploadFile[] {
  return Array.from({ length: count }, (_, index) => {
    const name = `r${batch}-${index}`;
    const passages = Array.from({ length: (index % 3) + 1 }, (_passage, part) => {
      return `${name}-${part} 说的是${"一件小事".repeat(12)}。`;
    });
    const conversations = [0, 1].map((chat) => ({
      uuid: `c${chat}`,
      name: `${name}-${chat}`,
      chat_messages: passages.map((text) => ({ sender: "human", text: `${chat}-${text}` })),
    }));
    const isExport = index % 3 === 2;
    const text = isExport ? JSON.stringify(conversations) : passages.join("\n\n");
    return { name: `${name}.${isExport ? "json" : "txt"}`, mime: "", bytes: Buffer.from(text) };
  });
}

/** What was lost, doubled or damaged in the library; empty when all is well. */
export function faultsIn({ folder, kills, filesPerBatch }: KillLoop): string[] {
  const path = join(folder, "library.sqlite");
  const database = openDatabase(path, { readOnly: true });
  const faults = database.prepare("PRAGMA integrity_check").values().flat().map(String);
  database.close();
  if (faults[0] === "ok") faults.shift();

  const store = openTestStore(path);
  const names = Array.from({ length: kills + 1 }, (_, batch) => recordFiles(batch, filesPerBatch))
    .flat()
    .flatMap(({ name }) => (name.endsWith(".json") ? [`${name}#c0`, `${name}#c1`] : name));
  const sources = store.sources.list({ limit: 100_000 });
  const byName = Map.groupBy(sources, ({ originalFilename }) => originalFilename);
  for (const name of names) {
    const [source, ...others] = byName.get(name) ?? [];
    if (!source || others.length > 0) {
      faults.push(`${name}: ${others.length + (source ? 1 : 0)} records`);
      continue;
    }
    const { sourceId, pipelineStats } = source;
    const runs = store.runs.listRunsBySource(sourceId).map(({ status }) => status);
    if (runs.join(" ") !== "done" || !pipelineStats.extractedAt) {
      faults.push(
        `${name}: runs ${runs.join(" ")}, extracted ${String(pipelineStats.extractedAt)}`,
      );
    }
    const text = store.chunks.listBySource(sourceId).map(({ content }) => content);
    const expected = readWindow(text.join("")).assets.map((asset) => String(asset.name));
    const said = store.contributions.listBySource(sourceId, ["active"]);
    const found = said.map(({ assertion }) => String(assertion.name));
    const [all, made] = [expected.toSorted().join(), found.toSorted().join()];
    if (!all || made !== all) faults.push(`${name}: ${made} in place of ${all}`);
  }
  if (sources.length !== names.length) faults.push(`${sources.length} of ${names.length} records`);
  store.close();
  return faults;
}
