import { expect, test } from "vitest";
import type { NodeRecord } from "#store";
import { sampleEdge, sampleNode } from "#test/samples/records";
import { openTestStore } from "#test/samples/store";
import { resolveEntity, type EntityMention } from "./index.ts";

function libraryWith(...nodes: Partial<NodeRecord>[]) {
  const store = openTestStore();
  for (const node of nodes) store.graph.writeNode(sampleNode(node), "");
  return store;
}

const mention = (fields: Partial<EntityMention>): EntityMention => ({
  localId: "e1",
  name: "Kestrel Log",
  aliases: [],
  kind: "concept",
  existingRef: null,
  ...fields,
});

const candidates = (...args: Parameters<typeof resolveEntity>) =>
  resolveEntity(...args).mergeCandidates.map(({ otherId, reason }) => `${otherId} ${reason}`);

test("only what the user confirmed leads to an existing node", () => {
  const store = libraryWith(
    { nodeId: "same", name: "kestrel log" },
    { nodeId: "target", name: "Field notes" },
  );
  expect(resolveEntity(store, mention({}))).toMatchObject({
    isNew: true,
    identityAmbiguous: false,
    mergeCandidates: [{ otherId: "same", reason: "same_name" }],
  });

  store.graph.writeEdge(
    sampleEdge({ fromNodeId: "same", toNodeId: "target", relation: "alias_of" }),
  );
  const known = { nodeId: "target", isNew: false, identityAmbiguous: false, mergeCandidates: [] };
  expect(resolveEntity(store, mention({}))).toEqual(known);
  expect(resolveEntity(store, mention({ kind: "person" })).isNew).toBe(true);

  store.dictionary.upsert({
    term: "KL",
    scopeDomain: "",
    targetNodeId: "target",
    entryType: "abbr",
    exampleSpan: "",
    confirmedFrom: null,
    status: "confirmed",
    createdAt: "2026-03-01",
    updatedAt: "2026-03-01",
  });
  expect(resolveEntity(store, mention({ name: "KL" }))).toEqual(known);
  expect(resolveEntity(store, mention({ name: "field notes", aliases: [" KL "] }))).toEqual(known);
  // Something else that goes by the same short name.
  expect(resolveEntity(store, mention({ name: "Kiln Ledger", aliases: ["KL"] })).isNew).toBe(true);
});

test("candidates come in order: the model's word, equal names, similar names", () => {
  const store = libraryWith(
    { nodeId: "alias", name: "KL", aliases: ["KESTREL LOG"] },
    { nodeId: "new", name: "kestrellog" },
    { nodeId: "person", name: "Kestrel Log", kind: "person" },
    { nodeId: "gone", name: "Kestrel Log", lifecycleStatus: "superseded" },
    { nodeId: "similar", name: "The quarterly report of the northern river observatory" },
    { nodeId: "linked", name: "The quarterly report of the northern river observatory!" },
  );
  const found = mention({
    aliases: ["The quarterly report of the northern river observatory."],
    existingRef: "linked",
  });
  expect(candidates(store, found)).toEqual([
    "linked model_link",
    "alias same_name",
    "new same_name",
    "similar similar_name",
  ]);
  expect(resolveEntity(store, found).identityAmbiguous).toBe(true);
  expect(candidates(store, mention({ name: "x", existingRef: "no node" }))).toEqual([]);
});

test.each([
  ["王小明", "王小名"],
  ["哈哈哈哈哈哈哈哈哈哈哈哈", "哈哈哈哈哈哈哈哈哈哈哈"],
  ["Northern river observatory", "Northern river laboratory"],
])("%s and %s are not similar", (name, other) => {
  expect(candidates(libraryWith({ name }), mention({ name: other }))).toEqual([]);
});

test("a name in many records is put to the user a few times only", () => {
  const nodes = Array.from({ length: 30 }, (_, index) => ({
    nodeId: `node_${String(index).padStart(2, "0")}`,
    name: "Kestrel Log",
  }));
  const found = candidates(libraryWith(...nodes.toReversed()), mention({}));
  expect(found).toEqual(nodes.slice(0, 20).map(({ nodeId }) => `${nodeId} same_name`));
});
