import type { MergeReason, MergeStatus } from "#vocabulary";
import type { SqlDatabase } from "../sql/driver.ts";
import { plain, recordTable } from "../sql/record-table.ts";

/** Two nodes that may be one thing; only the user decides. `aId` is the smaller id. */
export type MergeCandidate = {
  candidateId: string;
  aId: string;
  bId: string;
  kind: string;
  reason: MergeReason;
  status: MergeStatus;
  createdAt: string;
  decidedAt: string | null;
};

const CANDIDATES = recordTable<MergeCandidate>("merge_candidates", "candidateId", {
  candidateId: plain,
  aId: plain,
  bId: plain,
  kind: plain,
  reason: plain,
  status: plain,
  createdAt: plain,
  decidedAt: plain,
});

/** The waiting pairs of which `@nodeId` is a side, in the form that uses an index for each side. */
const PENDING_WITH_NODE = `rowid IN (
  SELECT rowid FROM merge_candidates WHERE a_id = @nodeId AND status = 'pending'
  UNION ALL SELECT rowid FROM merge_candidates WHERE b_id = @nodeId AND status = 'pending')`;

/** The queue of pairs that wait for the user. A pair has one candidate at most, whatever its status. */
export class SqliteMergeStore {
  readonly #db: SqlDatabase;

  constructor(db: SqlDatabase) {
    this.#db = db;
  }

  /** False when the pair has been proposed before: what the user decided is not asked again. */
  propose(candidate: MergeCandidate): boolean {
    const [aId, bId] = ordered(candidate.aId, candidate.bId);
    const { changes } = this.#db
      .prepare(`${CANDIDATES.insertSql} ON CONFLICT (a_id, b_id) DO NOTHING`)
      .run(...CANDIDATES.toParameters({ ...candidate, aId, bId }));
    return changes > 0;
  }

  /** Proposes a pair, also one on which the user has decided; returns the id of its candidate. */
  reopen(candidate: Omit<MergeCandidate, "status" | "decidedAt">): string {
    this.propose({ ...candidate, status: "pending", decidedAt: null });
    const { candidateId } = this.#between(...ordered(candidate.aId, candidate.bId))!;
    this.#db
      .prepare(
        "UPDATE merge_candidates SET status = 'pending', decided_at = NULL WHERE candidate_id = ?",
      )
      .run(candidateId);
    return candidateId;
  }

  get(candidateId: string): MergeCandidate | null {
    const row = this.#db
      .prepare("SELECT * FROM merge_candidates WHERE candidate_id = ?")
      .get(candidateId);
    return row && CANDIDATES.toRecord(row);
  }

  /**
   * First the pairs that a model linked by id, then the others; the oldest of each group first. Nodes whose
   * every contribution is withdrawn, as after their record was read again, are left out.
   */
  listPending(limit = 100): MergeCandidate[] {
    return this.#db
      .prepare(
        `SELECT * FROM merge_candidates WHERE status = 'pending' AND NOT EXISTS (
           SELECT 1 FROM graph_nodes WHERE node_id IN (a_id, b_id) AND candidate_reason = 'run_failed'
         )
         ORDER BY reason <> 'model_link', created_at, rowid LIMIT ?`,
      )
      .all(Math.max(1, limit))
      .map(CANDIDATES.toRecord);
  }

  /** Whether some pair with the node still waits for the user for this reason. */
  isPending(nodeId: string, reason: MergeReason): boolean {
    const found = this.#db
      .prepare(
        `SELECT 1 FROM merge_candidates
         WHERE ${PENDING_WITH_NODE} AND reason = @reason LIMIT 1`,
      )
      .get({ reason, nodeId });
    return found !== null;
  }

  confirmedBetween(nodeId: string, otherId: string): boolean {
    return this.#between(...ordered(nodeId, otherId))?.status === "confirmed";
  }

  /** The node that a merged one has become, over however many merges; null when there is none. */
  keptFor(nodeId: string): string | null {
    const found = this.#db
      .prepare<{ id: string }>(
        `WITH RECURSIVE joined(id) AS (
           VALUES (?) UNION
           SELECT iif(a_id = id, b_id, a_id) FROM joined
           JOIN merge_candidates ON id IN (a_id, b_id) AND status = 'confirmed'
         )
         SELECT id FROM joined WHERE EXISTS (SELECT 1 FROM graph_nodes WHERE node_id = id) LIMIT 1`,
      )
      .get(nodeId);
    return found?.id ?? null;
  }

  decide(candidateId: string, status: MergeStatus, at: string): void {
    this.#db
      .prepare("UPDATE merge_candidates SET status = ?, decided_at = ? WHERE candidate_id = ?")
      .run(status, at, candidateId);
  }

  /** Moves what still waits for a merged node to the kept one; returns how many candidates moved. */
  repoint(droppedNodeId: string, keptNodeId: string): number {
    const pending = this.#db
      .prepare(`SELECT * FROM merge_candidates WHERE ${PENDING_WITH_NODE}`)
      .all({ nodeId: droppedNodeId })
      .map(CANDIDATES.toRecord);
    let moved = 0;
    for (const { candidateId, aId, bId } of pending) {
      const otherId = aId === droppedNodeId ? bId : aId;
      const pair = ordered(keptNodeId, otherId);
      if (otherId === keptNodeId || this.#between(...pair)) {
        this.#db.prepare("DELETE FROM merge_candidates WHERE candidate_id = ?").run(candidateId);
      } else {
        this.#db
          .prepare("UPDATE merge_candidates SET a_id = ?, b_id = ? WHERE candidate_id = ?")
          .run(...pair, candidateId);
        moved += 1;
      }
    }
    return moved;
  }

  #between(aId: string, bId: string): MergeCandidate | null {
    const row = this.#db
      .prepare("SELECT * FROM merge_candidates WHERE a_id = ? AND b_id = ?")
      .get(aId, bId);
    return row && CANDIDATES.toRecord(row);
  }
}

function ordered(nodeId: string, otherId: string): [string, string] {
  return nodeId < otherId ? [nodeId, otherId] : [otherId, nodeId];
}
