// How long readers and the user's own operations take in a large library: node bench/managing.ts [chunks]
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import {
  applyUserOperation,
  confirmAttribution,
  decideMerge,
  deleteMemorySources,
  redactSpan,
} from "#managing";
import { buildChunkHit, buildNodeHit, hitContext } from "#reading";
import { newId, nowIso, openTestStore } from "#store";
import { generateLibrary } from "./generate-library.ts";

const chunks = Number(process.argv[2] ?? 100_000);
const folder = mkdtempSync(join(tmpdir(), "bench-managing-"));
const store = openTestStore(join(folder, "kestrilon.db"));

/** Prints the median and the longest of a few runs. */
function measure(name: string, work: () => unknown, runs = 15): void {
  const times = Array.from({ length: runs }, () => {
    const start = performance.now();
    work();
    return performance.now() - start;
  }).toSorted((a, b) => a - b);
  const [median, longest] = [times[Math.floor(runs / 2)]!, times.at(-1)!];
  console.log(
    `${name.padEnd(40)} ${median.toFixed(1).padStart(8)} ms, ${longest.toFixed(1)} at most`,
  );
}

try {
  const { nodeIds, sourceIds, random } = generateLibrary(store, chunks);
  const nodeId = () => random.pick(nodeIds);
  const read = (external: boolean) =>
    hitContext({ store, sessionId: null, allowSoftOnly: false, external }, "background", false);
  for (const external of [false, true]) {
    measure(`read 100 nodes${external ? " from outside" : ""}`, () => {
      const context = read(external);
      for (let read = 0; read < 100; read++) buildNodeHit(context, store.graph.getNode(nodeId())!);
    });
  }
  measure("read the 100 chunks of a record", () => {
    const context = read(false);
    for (const chunk of store.chunks.listBySource(random.pick(sourceIds))) {
      buildChunkHit(context, chunk, null, "done");
    }
  });

  measure("correct a node", () =>
    applyUserOperation(store, {
      nodeId: nodeId(),
      operation: "correct",
      patch: { description: "x" },
      reason: "",
    }),
  );
  measure("settle whose view a claim is", () => {
    const id = nodeId();
    const [{ contribId } = { contribId: "" }] = store.contributions.listByMemory("node", id);
    const holder = { assertedBy: "author", rememberForSource: false } as const;
    confirmAttribution(store, { nodeId: id, contribId, ...holder });
  });
  measure("merge two nodes", () => {
    const [first] = store.graph.listNodes({ assetClass: "entity", limit: 1 });
    const other = store.graph
      .listNodes({ assetClass: "entity" })
      .find((node) => node.kind === first!.kind && node.nodeId !== first!.nodeId);
    const candidateId = newId("merge");
    store.merges.propose({
      candidateId,
      aId: first!.nodeId,
      bId: other!.nodeId,
      kind: first!.kind,
      reason: "same_name",
      status: "pending",
      createdAt: nowIso(),
      decidedAt: null,
    });
    decideMerge(store, candidateId, "confirmed");
  });
  measure("redact ten characters", () => {
    const [chunk] = store.chunks.listBySource(random.pick(sourceIds));
    redactSpan(store, { kind: "chunk", id: chunk!.chunkId, start: 10, end: 20 });
  });
  for (const mode of ["keep_structure", "exclusive", "cascade"] as const) {
    const remove = () => deleteMemorySources(store, { sourceIds: sourceIds.splice(0, 1), mode });
    measure(`delete a record, ${mode}`, remove, 5);
  }
} finally {
  store.close();
  rmSync(folder, { recursive: true });
}
