// How long it takes to read one node with very many claims, which the user has corrected.
// Run: npm run bench -- read-node [claims]
import { buildNodeHit, hitContext } from "#access";
import {
  sampleChunk,
  sampleContribution,
  sampleEvidence,
  sampleNode,
  sampleSource,
} from "#test/samples/records";
import { openTestStore } from "#test/samples/store";

const claims = Number(process.argv[2] ?? 20_000);
const store = openTestStore();
const node = sampleNode();
const memoryId = node.nodeId;
// One transaction for everything, since SQLite would otherwise commit each of the many inserts by
// itself. The node and the sources go in before the rows that carry their ids.
store.transaction(() => {
  store.graph.writeNode(node, node.name);
  const sources = Array.from({ length: 200 }, () => sampleSource());
  for (const source of sources) store.sources.insert(source);
  for (let index = 0; index < claims; index++) {
    // Claims go round the 200 sources in turn, so 20,000 claims give each source 100 of them.
    const { sourceId } = sources[index % sources.length]!;
    const chunk = sampleChunk({ sourceId, ordinal: index, content: `A passage, number ${index}` });
    store.chunks.insertMany([chunk]);
    const evidence = sampleEvidence({
      memoryId,
      sourceId,
      chunkId: chunk.chunkId,
      quote: chunk.content,
    });
    // The evidence is made first because the contribution needs its ids, but it is stored after
    // the contribution that it belongs to.
    const { contribId, evidenceId } = evidence;
    const assertion = { evidenceIds: [evidenceId], description: `Something, number ${index}` };
    // Claim 0 covers turns 0 to 11, claim 1 turns 1 to 12. Claims of the same source lie 200 turns
    // apart and share none.
    const anchors = Array.from({ length: 12 }, (_, passage) => `turn:${index + passage}`);
    const said = { contribId, memoryId, sourceId, assertion, coverage: { anchors } };
    store.contributions.insert(sampleContribution(said));
    store.evidence.insertMany([evidence]);
  }
  const correction = { evidenceIds: [], description: "Something else", fields: ["description"] };
  // Dated a second ahead of the clock, so that the correction is later than a claim stamped just
  // before it.
  const later = { createdAt: new Date(Date.now() + 1000).toISOString() };
  store.contributions.insert(
    sampleContribution({ memoryId, origin: "user", assertion: correction, ...later }),
  );
});

// The own agent is measured on both sides of the outside tool, so that a slow first reading shows
// beside the third.
for (const external of [false, true, false]) {
  const context = hitContext(
    { store, sessionId: null, allowSoftOnly: false, external },
    "background",
    false,
  );
  const start = performance.now();
  const admission = buildNodeHit(context, node);
  const time = performance.now() - start;
  const found = admission.allowed ? `${admission.hit.claims.length} claims` : admission.rule;
  console.log(`${external ? "outside tool" : "own agent"}: ${found} in ${time.toFixed(0)} ms`);
}
