import { readFileSync } from "node:fs";
import { join } from "node:path";
import { z } from "zod";
import { BackupSummary } from "#api";
import { writeFilePrivate } from "#disk";
import { LONGEST_PATH } from "./paths.ts";

/** The limit for the number of files, and also for that of empty folders. */
export const MOST_ENTRIES = 200_000;
export const LONGEST_MANIFEST = 32 * 1024 * 1024;

const Path = z.string().max(LONGEST_PATH);

const BackupEntry = z.object({
  path: Path,
  size: z.int().min(0),
  sha256: z.string().regex(/^[0-9a-f]{64}$/),
  executable: z.boolean(),
});
export type BackupEntry = z.infer<typeof BackupEntry>;

export const BackupManifest = BackupSummary.extend({
  format: z.literal("kestrilon-backup"),
  version: z.literal(1),
  /** The empty folders. */
  directories: z.array(Path).max(MOST_ENTRIES).default([]),
  /** The names of working files and folders whose paths end in another, since not every system allows theirs. */
  names: z.record(Path, z.string().regex(/^(?!\.{1,2}$)[^/\0]+$/)).default({}),
  /** Where each profile's folders lay on the machine that took the backup. */
  locations: z.record(
    z.string(),
    z.object({
      data: z.string(),
      harness: z.string(),
      workspace: z.string(),
      harnessReal: z.string().optional(),
      workspaceReal: z.string().optional(),
    }),
  ),
  /** The files, in the order of their bytes. */
  entries: z.array(BackupEntry).max(MOST_ENTRIES),
});
export type BackupManifest = z.infer<typeof BackupManifest>;

export function summary(manifest: BackupManifest): BackupSummary {
  return BackupSummary.parse(manifest);
}

export function bytesOf(entries: readonly { size: number }[]): number {
  return entries.reduce((sum, { size }) => sum + size, 0);
}

// A manifest may have 32 MiB: it stays in its stage, and the host only ever sees the summary.

export function keepManifest(stage: string, manifest: BackupManifest): void {
  writeFilePrivate(join(stage, ".manifest.json"), JSON.stringify(manifest));
}

export function keptManifest(stage: string): BackupManifest {
  return BackupManifest.parse(JSON.parse(readFileSync(join(stage, ".manifest.json"), "utf8")));
}
