import { createHash, randomUUID } from "node:crypto";
import {
  existsSync,
  globSync,
  mkdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  writeFileSync,
} from "node:fs";
import { join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { readTextIfPresent } from "#disk";
import { daysBack } from "../samples/life/index.ts";
import { liveTheLife } from "./live-the-life.ts";

const ROOT = join(import.meta.dirname, "../..");
const CACHE = join(ROOT, "node_modules/.cache/sample-library");
const DAY_MS = 86_400_000;

/** The files that decide what the library holds. */
const MADE_OF = ["{host,common}/**/*.{ts,md}", "test/{sample,samples}/**/*.ts"];

/** The folder that `liveTheLife` has filled. It is made anew on another day and when the host changes. */
export async function sampleLibrary(): Promise<string> {
  const folder = join(CACHE, fingerprint());
  const claim = `${folder}.making`;
  // Many tests want it at the same moment: one makes it, and the others wait.
  while (!existsSync(folder) && !take(claim)) await wait(200);
  if (existsSync(folder)) return folder;
  removeOld();
  const unfinished = `${folder}-${randomUUID()}`;
  try {
    await liveTheLife(unfinished);
    if (!existsSync(folder)) renameSync(unfinished, folder);
  } finally {
    for (const path of [unfinished, claim]) rmSync(path, { recursive: true, force: true });
  }
  return folder;
}

/** False while another living process has the claim; that of one which was killed is taken over. */
function take(claim: string): boolean {
  mkdirSync(CACHE, { recursive: true });
  try {
    writeFileSync(claim, String(process.pid), { flag: "wx" });
    return true;
  } catch {
    if (!isAlive(Number(readTextIfPresent(claim)) || process.pid)) rmSync(claim, { force: true });
    return false;
  }
}

function isAlive(pid: number): boolean {
  try {
    return process.kill(pid, 0);
  } catch {
    return false;
  }
}

function fingerprint(): string {
  const hash = createHash("sha256").update(daysBack(0));
  const files = globSync(MADE_OF, { cwd: ROOT }).filter((file) => !file.endsWith(".test.ts"));
  for (const file of files.toSorted()) hash.update(readFileSync(join(ROOT, file)));
  return hash.digest("hex").slice(0, 16);
}

function removeOld(): void {
  for (const name of globSync("*", { cwd: CACHE })) {
    const path = join(CACHE, name);
    const madeAt = statSync(path, { throwIfNoEntry: false })?.mtimeMs ?? 0;
    if (Date.now() - madeAt > DAY_MS) rmSync(path, { recursive: true, force: true });
  }
}
