// Holds the vectors of all passages in memory and tells which are nearest to a question.
import { parentPort, workerData } from "node:worker_threads";
import { createSqliteStore, openDatabase } from "#store";
import type { WorkerAnswer } from "#threads";
import type { SemanticCandidate } from "../request.ts";
import { VectorTable, type PassageKey, type VectorQuery } from "./vector-table.ts";

export type VectorsWorkerData = { userId: string; path: string; modelRevision: string };

export type VectorsRequest = { add: PassageKey; vectors: readonly Float32Array[] } | VectorQuery;

const table = new VectorTable();

readLibrary(workerData as VectorsWorkerData);

parentPort!.on("message", ({ id, ...request }: VectorsRequest & { id: number }) => {
  if ("add" in request) for (const vector of request.vectors) table.add(request.add, vector);
  const answer = "add" in request ? [] : table.nearest(request);
  parentPort!.postMessage({ id, answer } satisfies WorkerAnswer<SemanticCandidate[]>, []);
});

/** The library is open only meanwhile, so that whoever closes or moves the file need not know of this thread. */
function readLibrary({ userId, path, modelRevision }: VectorsWorkerData): void {
  const db = openDatabase(path, { readOnly: true });
  try {
    const { retrieval } = createSqliteStore(userId, path, db);
    for (const { unitKey, textHash, vector } of retrieval.vectors(modelRevision)) {
      table.add({ unitKey, textHash }, vector);
    }
  } finally {
    db.close();
  }
}
