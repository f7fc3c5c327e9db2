/*
 * Turns the raw copies that gathering left in a stage into the content of a backup, and keeps a
 * manifest that describes it. Plain files are only measured. Each database is checked by the
 * helper thread while this thread writes a compacted copy to its final path; then the raw copy
 * goes. Rows are counted in the compacted copies, so the manifest can only follow once both kinds
 * of work have ended.
 */
import { existsSync, statSync } from "node:fs";
import { join } from "node:path";
import type { BackupSummary } from "#api";
import { removeSyncWhenFree } from "#disk";
import { finishErasure } from "#store";
import { changing, countRows, reading } from "../databases.ts";
import { ensure } from "../error.ts";
import { hashFile, realPath } from "../files.ts";
import type { ProfileLayout } from "../layout.ts";
import {
  BackupManifest,
  bytesOf,
  keepManifest,
  MOST_ENTRIES,
  summary,
  type BackupEntry,
} from "../manifest.ts";
import type { BackupThread } from "../thread.ts";
import { asSourceFault, rawCopyOf, type Gathered } from "./gather.ts";

/** Checks, compacts and measures the copies in a stage, while the library is open again. The helper checks. */
export async function finishSnapshot(
  gathered: Gathered,
  stage: string,
  helper: BackupThread,
): Promise<BackupSummary> {
  const { layout, files, databases, directories, names, issues } = gathered;
  // The two settings files that `gather` adds count towards the limit too; folders do not.
  ensure(files.length + databases.length <= MOST_ENTRIES, "backup_too_large");
  const [ofFiles, ofDatabases] = await Promise.all([
    measure(stage, files),
    finishDatabases(helper, stage, databases),
  ]);
  const entries = [...ofDatabases, ...ofFiles];
  const manifest = BackupManifest.parse({
    ...layout,
    createdAt: new Date().toISOString(),
    counts: countRows(databases.map(({ path, kind }) => ({ path: join(stage, path), kind }))),
    files: entries.length,
    bytes: bytesOf(entries),
    complete: issues.length === 0,
    issues,
    format: "kestrilon-backup",
    version: 1,
    directories,
    names,
    locations: Object.fromEntries(layout.profiles.map((each) => [each.id, locationsOf(each)])),
    entries,
  });
  keepManifest(stage, manifest);
  return summary(manifest);
}

async function finishDatabases(
  helper: BackupThread,
  stage: string,
  databases: Gathered["databases"],
) {
  const entries: BackupEntry[] = [];
  for (const { path, kind } of databases) {
    const raw = rawCopyOf(stage, path);
    // The erasure has to end before the two tasks below start, because the compacted copy takes
    // over whatever the raw one holds at that moment.
    try {
      // A backup must not hold words of deleted records.
      if (kind === "memory") changing(raw, finishErasure);
      // The helper is asked first, since compacting is synchronous SQLite work that holds this
      // thread until the new file is written.
      const [, entry] = await Promise.all([
        helper.ask("validateDatabase", raw, kind),
        compact(stage, path),
      ]);
      entries.push(entry);
    } catch (error) {
      throw asSourceFault(error);
    }
    // Reached only when check and compaction both succeeded; after a failure the raw copy stays in
    // the stage.
    removeSyncWhenFree(raw);
  }
  return entries;
}

async function compact(stage: string, path: string): Promise<BackupEntry> {
  // SQLite refuses to vacuum into a file that already has content, which is why the raw copy lies
  // under another name.
  reading(rawCopyOf(stage, path), (db) => db.prepare("VACUUM INTO ?").run(join(stage, path)));
  return measureFile(stage, path);
}

async function measure(stage: string, paths: string[]): Promise<BackupEntry[]> {
  const entries: BackupEntry[] = [];
  for (const path of paths) entries.push(await measureFile(stage, path));
  return entries;
}

async function measureFile(stage: string, path: string): Promise<BackupEntry> {
  const file = join(stage, path);
  const { size, mode } = statSync(file);
  // One execute bit is enough, whether of owner, group or others: 0o744 & 0o111 is 0o100, so true;
  // 0o644 gives 0, so false.
  return { path, size, sha256: await hashFile(file), executable: (mode & 0o111) !== 0 };
}

const real = (folder: string) => (existsSync(folder) ? realPath(folder) : undefined);

function locationsOf({ data, harness, workspace }: ProfileLayout) {
  return { data, harness, workspace, harnessReal: real(harness), workspaceReal: real(workspace) };
}
