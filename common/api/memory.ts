import { z } from "zod";
import {
  AssetClass,
  CallPolicy,
  MergeReason,
  RunKind,
  RunStatus,
  Scope,
  Stance,
  VerificationStatus,
} from "#vocabulary";
import { CleanEngine } from "./clean-engine.ts";
import { defineRoute, Ok, queryInt } from "./route.ts";

/** The library's revision after a write; unchanged when the write changed nothing. */
const revision = z.int();
const reason = z.string().default("");
const Ids = z.array(z.string());

const MergeSide = z.object({
  nodeId: z.string(),
  name: z.string(),
  description: z.string(),
  /** How many records support the node. */
  sourceCount: z.int(),
});

/** Two entities that may be one. `b` is the older one, which stays unless the user keeps `a`. */
export const MergeCandidateItem = z.object({
  candidateId: z.string(),
  reason: z.enum(MergeReason),
  kind: z.string(),
  a: MergeSide,
  b: MergeSide,
  createdAt: z.string(),
});
export type MergeCandidateItem = z.infer<typeof MergeCandidateItem>;

/** One extraction run of a record. */
export const RunItem = z.object({
  runId: z.string(),
  sourceId: z.string(),
  status: z.enum(RunStatus),
  kind: z.enum(RunKind),
  /** 1 for a new run, and one more with every recovery. */
  attempt: z.int(),
  windows: z.object({ done: z.int(), failed: z.int(), total: z.int() }),
  error: z.string().nullable(),
  createdAt: z.string(),
  finishedAt: z.string().nullable(),
  engine: CleanEngine.nullable().default(null),
});
export type RunItem = z.infer<typeof RunItem>;

/** A library of another schema version is "incompatible": it is left untouched until it is rebuilt. */
export const LibraryStatus = z.object({
  status: z.enum(["ok", "incompatible"]),
  libraryId: z.string().nullable(),
  revision: revision.nullable(),
  schemaVersion: z.string().nullable(),
  expectedSchemaVersion: z.int(),
  dbPath: z.string(),
});
export type LibraryStatus = z.infer<typeof LibraryStatus>;

const Change = z.object({
  revision,
  reason: z.string(),
  at: z.string(),
  changed: z.object({
    nodeIds: Ids,
    edgeIds: Ids,
    eventIds: Ids,
    chunkIds: Ids,
    evidenceIds: Ids,
    sourceIds: Ids,
  }),
});

/** What the user does to memories, runs and the library. A `:kind` other than "event" means a node. */
export const memoryRoutes = {
  attitude: defineRoute({
    method: "POST",
    path: "/api/memory/:kind/:id/attitude",
    body: z.object({ stance: z.enum(Stance).exclude(["quoted"]), reason }),
    response: z.object({ nodeId: z.string(), edgeId: z.string().nullable(), revision }),
  }),
  verify: defineRoute({
    method: "POST",
    path: "/api/memory/:kind/:id/verify",
    body: z.object({ status: z.enum(VerificationStatus), reason }),
    response: Ok.extend({ revision }),
  }),
  /** An event allows only "restrict", which forgets it, restores it or marks it as sensitive. */
  operate: defineRoute({
    method: "POST",
    path: "/api/memory/:kind/:id/operate",
    body: z.object({
      operation: z.enum(["correct", "rescope", "reclassify", "bind_identity", "restrict"]),
      patch: z.object({
        name: z.string().optional(),
        description: z.string().optional(),
        kind: z.string().optional(),
        assetClass: z.enum(AssetClass).optional(),
        scope: Scope.optional(),
        callPolicy: z.enum(CallPolicy).optional(),
      }),
      reason,
    }),
    response: z.object({ applied: z.boolean(), snapshotId: z.string().nullable(), revision }),
  }),
  merges: defineRoute({
    method: "GET",
    path: "/api/memory/merges",
    query: z.object({ limit: queryInt(1, 200).default(50) }),
    response: z.object({ items: z.array(MergeCandidateItem) }),
  }),
  decideMerge: defineRoute({
    method: "POST",
    path: "/api/memory/merges/:candidateId/decide",
    body: z.object({ decision: z.enum(["confirmed", "rejected"]), keepId: z.string().optional() }),
    response: z.object({ keptId: z.string().nullable(), revision }),
  }),
  runs: defineRoute({
    method: "GET",
    path: "/api/sources/:sourceId/runs",
    response: z.object({ items: z.array(RunItem) }),
  }),
  recoverRun: defineRoute({
    method: "POST",
    path: "/api/runs/:runId/recover",
    beginsWork: true,
    response: z.object({ run: RunItem, jobId: z.string() }),
  }),
  cancelRun: defineRoute({
    method: "POST",
    path: "/api/runs/:runId/cancel",
    response: z.object({ run: RunItem }),
  }),
  library: defineRoute({ method: "GET", path: "/api/memory/library", response: LibraryStatus }),
  /** Sets the library file aside under the name `backup` and begins an empty library. */
  rebuild: defineRoute({
    method: "POST",
    path: "/api/memory/rebuild",
    body: z.object({ confirm: z.literal("重建") }),
    response: Ok.extend({ backup: z.string().nullable(), libraryId: z.string() }),
  }),
  changes: defineRoute({
    method: "GET",
    path: "/api/memory/changes",
    query: z.object({ since: queryInt(0, Number.MAX_SAFE_INTEGER).default(0) }),
    response: z.object({
      libraryId: z.string(),
      revision,
      items: z.array(Change),
      /** Changes after `since` are missing: the client drops everything it holds. */
      gap: z.boolean(),
    }),
  }),
};
