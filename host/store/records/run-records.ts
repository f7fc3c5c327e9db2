import type { MemoryKind, RunKind, RunStatus, WindowStatus } from "#vocabulary";
import { parseJson, toJson } from "../sql/columns.ts";
import { json, plain, recordTable } from "../sql/record-table.ts";
import type { Coverage } from "./source-records.ts";

/** One extraction of one content version of one source. */
export type RunRecord = {
  runId: string;
  sourceId: string;
  contentVersion: number;
  kind: RunKind;
  coverage: Coverage;
  status: RunStatus;
  /** Counts recoveries, from 1. */
  attempt: number;
  /** Rises with every recovery; staged output of another generation is not published. */
  ingestGeneration: number;
  /** Kept as given; publishing knows what they mean. */
  params: Record<string, unknown>;
  createdAt: string;
  startedAt: string | null;
  finishedAt: string | null;
  error: string | null;
  failKind: string | null;
};

/** One planned slice of a run, with the model's checked answer once it is there. */
export type WindowRecord = {
  runId: string;
  idx: number;
  chunkIds: string[];
  status: WindowStatus;
  staged: object | null;
  error: string | null;
  publishedAt: string | null;
};

export type VerificationDecision = "shadow" | "unavailable" | "pass" | "gray" | "high_risk";

/** A verifier's judgement of one staged result. It holds neither the request's text nor a key. */
export type VerificationRecord = {
  verificationId: string;
  runId: string;
  /** -1 stands for the whole document. */
  windowIdx: number;
  generation: number;
  resultHash: string;
  verifier: string;
  model: string | null;
  policyVersion: string;
  decision: VerificationDecision;
  reason: string | null;
  answers: Record<string, unknown>;
  summary: Record<string, unknown>;
  inputTokens: number;
  latencyMs: number;
  createdAt: string;
};

/** Which memory an item became that the model had named with an id of its own inside one window. */
export type LocalIdRecord = {
  runId: string;
  windowIdx: number;
  localId: string;
  memoryKind: MemoryKind;
  memoryId: string;
};

export const RUNS = recordTable<RunRecord>("extraction_runs", "runId", {
  runId: plain,
  sourceId: plain,
  contentVersion: plain,
  kind: plain,
  coverage: json<Coverage>({ anchors: [] }, "coverage_json"),
  status: plain,
  attempt: plain,
  ingestGeneration: plain,
  params: json({}, "params_json"),
  createdAt: plain,
  startedAt: plain,
  finishedAt: plain,
  error: plain,
  failKind: plain,
});

export const WINDOWS = recordTable<WindowRecord>("extraction_windows", "idx", {
  runId: plain,
  idx: plain,
  chunkIds: json<string[]>([], "chunk_ids_json"),
  status: plain,
  staged: {
    column: "staged_json",
    read: (stored) => parseJson<object | null>(stored, null),
    write: (staged) => (staged ? toJson(staged) : null),
  },
  error: plain,
  publishedAt: plain,
});

export const VERIFICATIONS = recordTable<VerificationRecord>(
  "extraction_verifications",
  "verificationId",
  {
    verificationId: plain,
    runId: plain,
    windowIdx: plain,
    generation: plain,
    resultHash: plain,
    verifier: plain,
    model: plain,
    policyVersion: plain,
    decision: plain,
    reason: plain,
    answers: json({}, "answers_json"),
    summary: json({}, "summary_json"),
    inputTokens: plain,
    latencyMs: plain,
    createdAt: plain,
  },
);

export const LOCAL_IDS = recordTable<LocalIdRecord>("run_local_ids", "localId", {
  runId: plain,
  windowIdx: plain,
  localId: plain,
  memoryKind: plain,
  memoryId: plain,
});
