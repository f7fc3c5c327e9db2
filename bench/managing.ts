// How long readers and the user's own operations take in a large library.
// Run: npm run bench -- managing [chunks]
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { buildChunkHit, buildNodeHit, hitContext } from "#access";
import {
  applyUserOperation,
  confirmAttribution,
  decideMerge,
  deleteMemorySources,
  redactSpan,
} from "#managing";
import { newId, nowIso } from "#store";
import { remember } from "#test/samples/memory";
import { openTestStore } from "#test/samples/store";
import { generateLibrary } from "./helpers/generate-library.ts";
import { compareRemovalRequests } from "./helpers/removal-requests.ts";

/**
 * Generates a library in a temporary folder and times reads, corrections, merges, redactions and
 * deletions on it, all in one store. The deletions come last, as they use up the records that
 * earlier steps pick from. What is left of the list of records goes to the comparison of removal
 * requests, which opens by path after this store is closed.
 */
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

/** The second node takes over everything of the first. */
function merge(aId: string, bId: string): void {
  // A decision refers to a proposal by its id, so the pair is proposed first and confirmed right
  // after. The kind is read from the first node, which therefore has to exist.
  const candidateId = newId("merge");
  const { kind } = store.graph.getNode(aId)!;
  const pair = { candidateId, aId, bId, kind, reason: "same_name", status: "pending" } as const;
  store.merges.propose({ ...pair, createdAt: nowIso(), decidedAt: null });
  decideMerge(store, candidateId, "confirmed", bId);
}

try {
  const { nodeIds, sourceIds, random } = generateLibrary(store, chunks);
  const nodeId = () => random.pick(nodeIds);
  const read = (external: boolean) =>
    hitContext({ store, sessionId: null, allowSoftOnly: false, external }, "background", false);
  for (const external of [false, true]) {
    measure(`read 100 nodes${external ? " from outside" : ""}`, () => {
      // One context serves all 100 nodes of a run, so its making is counted once per run. Inside
      // the loop, the counter hides the function of the same name.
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
    // For a node without contributions the default gives an empty contribId, where destructuring
    // undefined would throw.
    const [{ contribId } = { contribId: "" }] = store.contributions.listByMemory("node", id);
    const holder = { assertedBy: "author", rememberForSource: false } as const;
    confirmAttribution(store, { nodeId: id, contribId, ...holder });
  });
  measure("merge two nodes", () => {
    // Looking for the pair is part of the measured time. The list has to hold a second entity of
    // the first one's kind, or the merge throws.
    const [first] = store.graph.listNodes({ assetClass: "entity", limit: 1 });
    const other = store.graph
      .listNodes({ assetClass: "entity" })
      .find((node) => node.kind === first!.kind && node.nodeId !== first!.nodeId);
    merge(first!.nodeId, other!.nodeId);
  });
  const [known, ...others] = ["node_a", "node_b", "node_c", "node_d"];
  for (const memoryId of [known, ...others]) {
    remember(store, { name: "张三", assetClass: "entity", kind: "person" }, { memoryId });
  }
  // One transaction around all 5,000 claims spares a commit for each of them.
  store.transaction(() => {
    for (let about = 0; about < 5000; about++) {
      const name = `张三说的第 ${about} 句话`;
      const claim = { name, assetClass: "knowledge", kind: "claim" } as const;
      remember(store, { ...claim, aboutEntityIds: [known] });
    }
  });
  // The claims are about node_a at first. The runs merge a into b, b into c and c into d, so each
  // has to move on what the one before gathered.
  let dropped = known;
  const mergeOn = () => {
    const kept = others.shift()!;
    merge(dropped, kept);
    dropped = kept;
  };
  // The length is read before the first run shifts the list, so there are three runs, one for each
  // node that can take over.
  measure("merge what 5,000 memories are about", mergeOn, others.length);
  measure("redact ten characters", () => {
    const [chunk] = store.chunks.listBySource(random.pick(sourceIds));
    redactSpan(store, { kind: "chunk", id: chunk!.chunkId, start: 10, end: 20 });
  });
  for (const mode of ["keep_structure", "exclusive", "cascade"] as const) {
    // The splice happens within each run, so no record is deleted twice: 3 modes of 5 runs take 15
    // records off the front.
    const remove = () => deleteMemorySources(store, { sourceIds: sourceIds.splice(0, 1), mode });
    measure(`delete a record, ${mode}`, remove, 5);
  }
  // The finally block closes the store once more after this, so a second close has to be allowed.
  store.close();
  await compareRemovalRequests(store.path, sourceIds);
} finally {
  store.close();
  rmSync(folder, { recursive: true });
}
