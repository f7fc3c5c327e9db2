import { z } from "zod";
import { SessionId } from "./ids.ts";
import { Count } from "./numbers.ts";

/**
 * Formats of the stored log that this build reads. Marks of a restore are written only in "1", so that a build
 * which knows only "0" refuses a restored log instead of reusing another machine's threads and permissions.
 */
export const READABLE_SESSION_FORMAT_VERSIONS: readonly string[] = ["0", "1"];

/** What is known of a session beside its log. Times are milliseconds since the epoch. */
export const SessionHeader = z.object({
  /** Set by a restore: approvals decided at or before this position no longer count for the session. */
  restoredAtSeq: Count.optional(),
  /** Set by a restore: the chosen working folder must be chosen again before a run. */
  cwdNeedsReconnect: z.boolean().optional(),
  /** Set by a restore: the mode reads as the provider's default until a mode is set again. */
  restoreModeReset: z.boolean().optional(),
  /** Set by a restore or a moved data folder: old absolute prefixes and where they lie now; see `restoredPath`. */
  restorePaths: z.array(z.object({ from: z.string(), to: z.string() })).optional(),
  sessionId: SessionId,
  /** "claude", "codex" or "kestrilon". */
  provider: z.string(),
  cwd: z.string(),
  /** The folder belongs to the session: made, moved and deleted with it. */
  cwdManaged: z.boolean().default(false),
  /** Computed on every load, never a lasting state. */
  cwdMissing: z.boolean().default(false),
  /** Null leaves model and thinking level to the provider. */
  model: z.string().nullable(),
  thinkingOptionId: z.string().nullable().default(null),
  modeId: z.string(),
  /** The coding agent's own name for the conversation; null before the first run and after a context boundary. */
  externalRef: z.string().nullable(),
  contextGeneration: Count.default(0),
  title: z.string().nullable(),
  archivedAt: z.number().nullable().optional(),
  createdAt: z.number(),
  updatedAt: z.number(),
});
export type SessionHeader = z.infer<typeof SessionHeader>;
