import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { BackupController, type BackupHost } from "#backup";

const nothing = async () => {};

/** A data folder with one profile, a folder for backups beside it, and a controller without a program around it. */
export function backupDesk(overrides: Partial<BackupHost> = {}) {
  const outside = mkdtempSync(join(tmpdir(), "kestrilon-backup-"));
  const userData = join(outside, "user-data");
  const root = join(userData, "profiles", "default");
  const dirs = {
    data: join(root, "data"),
    harness: join(root, "harness"),
    workspace: join(root, "workspace"),
  };
  const profiles = [{ id: "default", name: "Mine", createdAt: "2026-01-01", ...dirs }];
  const backups = new BackupController({
    userData,
    defaultData: dirs.data,
    layout: () => ({ userData, appVersion: "1.0.0", profiles, currentId: "default" }),
    exclusive: (task) => task({ open: nothing, close: nothing }),
    requireIdle() {},
    keyedIds: async () => [],
    invalidateExternalAccess: nothing,
    ...overrides,
  });
  return {
    outside,
    userData,
    ...dirs,
    backups,
    file: join(outside, "all.qzbackup"),
    [Symbol.dispose]: () => rmSync(outside, { recursive: true, force: true }),
  };
}
