import { createHash, randomUUID } from "node:crypto";
import { existsSync, globSync, readFileSync, renameSync, rmSync, statSync } from "node:fs";
import { join } from "node:path";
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
  if (existsSync(folder)) return folder;
  removeOld();
  // Made aside and put in place whole, since another test may be making it too.
  const unfinished = `${folder}-${randomUUID()}`;
  try {
    await liveTheLife(unfinished);
    if (!existsSync(folder)) renameSync(unfinished, folder);
  } finally {
    rmSync(unfinished, { recursive: true, force: true });
  }
  return folder;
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
