/*
 * Writes 200 nodes singly and watches the peak number of index segments, which the writer's own
 * merging has to hold down.
 */
import { expect, test } from "vitest";
import { sampleNode } from "#test/samples/records";
import { openTestDatabase } from "#test/samples/store";
import { createSqliteStore } from "../store.ts";

test("an index that is written to row by row keeps few segments", () => {
  const db = openTestDatabase();
  const store = createSqliteStore("local", ":memory:", db);
  const segments = db.prepare<{ count: number }>(
    "SELECT count(DISTINCT segid) AS count FROM graph_nodes_fts_idx",
  );
  let most = 0;
  for (let at = 0; at < 200; at++) {
    store.graph.writeNode(sampleNode({ nodeId: `node_${at}` }), `word${at}`);
    most = Math.max(most, segments.get()!.count);
  }
  // A short row counts as just over one page, so about every 24th write starts a merge.
  expect(most).toBeLessThan(40);
});
