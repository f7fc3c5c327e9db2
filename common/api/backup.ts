import { z } from "zod";

const Count = z.int().min(0);

export const BackupTheme = z.enum(["system", "light", "dark"]);
export type BackupTheme = z.infer<typeof BackupTheme>;

export const BackupProfile = z.object({
  id: z.string().regex(/^[\w-]{1,128}$/),
  name: z.string().max(200),
  createdAt: z.string(),
});

/** Something that belongs into a backup and isn't in it. */
export const BackupIssue = z.object({
  path: z.string(),
  reason: z.enum(["missing", "external", "symlink", "unsupported"]),
});
export type BackupIssue = z.infer<typeof BackupIssue>;

/** What the user sees of a backup before saving or restoring it. */
export const BackupSummary = z.object({
  createdAt: z.string(),
  appVersion: z.string(),
  profiles: z.array(BackupProfile).min(1).max(100),
  currentId: z.string(),
  counts: z.object({ sources: Count, memories: Count, nodes: Count, sessions: Count }),
  files: Count,
  bytes: z.number().min(0),
  /** There are no issues. */
  complete: z.boolean(),
  issues: z.array(BackupIssue),
});
export type BackupSummary = z.infer<typeof BackupSummary>;

/** A verified backup; the token restores it once. */
export type BackupPreview = { token: string; summary: BackupSummary; encrypted: boolean };

/** `rollbackDir` tells where the replaced data lies. */
export type BackupRestored = { rollbackDir: string; theme?: BackupTheme | undefined };

export type BackupResult<Value> = { ok: true; value: Value } | { ok: false; code: string };
