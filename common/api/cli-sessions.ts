import { z } from "zod";
import { IngestResponse } from "./ingest.ts";
import { defineRoute } from "./route.ts";

export const CliSessionKind = z.enum(["claude-code", "codex"]);
export type CliSessionKind = z.infer<typeof CliSessionKind>;

/** One session file of a coding agent on this computer. */
export const CliSessionItem = z.object({
  id: z.string(),
  /** Absolute; an import names the session by it. */
  path: z.string(),
  title: z.string(),
  startedAt: z.string().nullable(),
  lastAt: z.string().nullable(),
  /** Turns and characters of text that an import would take in. */
  turns: z.int(),
  chars: z.int(),
  /** Of the file; 0 when it can't be read. */
  sizeBytes: z.int(),
  importedSourceId: z.string().nullable(),
});
export type CliSessionItem = z.infer<typeof CliSessionItem>;

/** The sessions of one working folder, newest first. */
export const CliProject = z.object({
  /** Empty when the files name none. */
  cwd: z.string(),
  name: z.string(),
  lastAt: z.string().nullable(),
  sessions: z.array(CliSessionItem),
});
export type CliProject = z.infer<typeof CliProject>;

export const CliScanSource = z.object({
  root: z.string(),
  /** The folder exists. */
  found: z.boolean(),
  /** All session files, read or not. */
  files: z.int(),
  projects: z.array(CliProject),
});
export type CliScanSource = z.infer<typeof CliScanSource>;

export const CliScanProgress = z.object({
  scanId: z.string(),
  stage: z.enum(["scanning", "done"]),
  /** Files of both agents. */
  done: z.int(),
  total: z.int(),
  claudeCode: CliScanSource,
  codex: CliScanSource,
});
export type CliScanProgress = z.infer<typeof CliScanProgress>;

export const CliImportItem = z.object({ kind: CliSessionKind, path: z.string().min(1) });
export type CliImportItem = z.infer<typeof CliImportItem>;

export const cliSessionRoutes = {
  /** `roots` replace the agents' own folders. */
  scan: defineRoute({
    method: "POST",
    path: "/api/cli-sessions/scan",
    body: z.object({
      roots: z
        .object({
          claudeCode: z.string().optional(),
          codex: z.string().optional(),
          codexIndex: z.string().optional(),
        })
        .optional(),
    }),
    response: CliScanProgress,
  }),
  scanProgress: defineRoute({
    method: "GET",
    path: "/api/cli-sessions/scan/:scanId",
    response: CliScanProgress,
  }),
  /** In the answer `filename` is the path of the request. */
  import: defineRoute({
    method: "POST",
    path: "/api/cli-sessions/import",
    beginsWork: true,
    body: z.object({
      items: z.array(CliImportItem).min(1).max(20),
      roots: z.object({ codexIndex: z.string().optional() }).optional(),
    }),
    response: IngestResponse,
  }),
};
