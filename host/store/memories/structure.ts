import type { NavKind } from "#vocabulary";
import type { SqlDatabase } from "../sql/driver.ts";
import { plain, recordTable } from "../sql/record-table.ts";

/** What keeps a topic steady between two evaluations of the topic graph. */
export type ClusterState = {
  nodeId: string;
  tier: NavKind;
  memberCount: number;
  /** Distinct sources behind the members. */
  sourceCount: number;
  /** When the cluster became a topic: the first write decides. */
  promotedAt: string;
  /** Until when the cluster is left alone. */
  frozenUntil: string | null;
  /** Evaluations in a row that found the cluster too small. */
  belowFloorCycles: number;
  lastEvaluatedAt: string;
};

const CLUSTERS = recordTable<ClusterState>("cluster_state", "nodeId", {
  nodeId: plain,
  tier: plain,
  memberCount: plain,
  sourceCount: plain,
  promotedAt: plain,
  frozenUntil: plain,
  belowFloorCycles: plain,
  lastEvaluatedAt: plain,
});

export class SqliteStructureStore {
  readonly #db: SqlDatabase;

  constructor(db: SqlDatabase) {
    this.#db = db;
  }

  getClusterState(nodeId: string): ClusterState | null {
    const row = this.#db.prepare("SELECT * FROM cluster_state WHERE node_id = ?").get(nodeId);
    return row && CLUSTERS.toRecord(row);
  }

  listClusterStates(): ClusterState[] {
    const rows = this.#db.prepare("SELECT * FROM cluster_state").all();
    return rows.map((row) => CLUSTERS.toRecord(row));
  }

  upsertClusterState(state: ClusterState): void {
    CLUSTERS.write(this.#db, state, ["promotedAt"]);
  }

  /** Counts one more evaluation below the floor and returns the new count; 0 for a node that is no topic. */
  bumpBelowFloor(nodeId: string, at: string): number {
    const row = this.#db
      .prepare<{ cycles: number }>(
        `UPDATE cluster_state
         SET below_floor_cycles = below_floor_cycles + 1, last_evaluated_at = ?
         WHERE node_id = ? RETURNING below_floor_cycles AS cycles`,
      )
      .get(at, nodeId);
    return row?.cycles ?? 0;
  }

  resetBelowFloor(nodeId: string, at: string): void {
    this.#db
      .prepare(
        "UPDATE cluster_state SET below_floor_cycles = 0, last_evaluated_at = ? WHERE node_id = ?",
      )
      .run(at, nodeId);
  }
}
