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

type Entry = { targetNodeId: string; entryType?: "abbr" | "alias"; scopeDomain?: string };

test.each<[string, Entry, Partial<EntityMention>, string | null]>([
  ["something of the node's kind", { targetNodeId: "orion" }, { kind: "person" }, "orion"],
  ["a project of the same name", { targetNodeId: "orion" }, { kind: "project" }, null],
  ["the typed name's oldest bearer", { targetNodeId: "Orion Black" }, { kind: "person" }, "black"],
  ["a typed name that nobody has", { targetNodeId: "Li Wei" }, { kind: "person" }, "first"],
  ["a typed name of no such thing", { targetNodeId: "Li Wei" }, { kind: "org" }, null],
  [
    "who has both the typed name and the word",
    { targetNodeId: "Li Wei" },
    { kind: "person", name: "Li Wei", aliases: ["O"] },
    "first",
  ],
  [
    "an abbreviation of another field",
    { targetNodeId: "orion", entryType: "abbr", scopeDomain: "Astronomy" },
    { kind: "person", domain: "music" },
    null,
  ],
  [
    "an abbreviation without a field",
    { targetNodeId: "orion", entryType: "abbr", scopeDomain: "Astronomy" },
    { kind: "person" },
    "orion",
  ],
])("a confirmed word means %s", (_, entry, fields, nodeId) => {
  const store = libraryWith(
    { nodeId: "orion", kind: "person", name: "Orion" },
    { nodeId: "black", kind: "person", name: "Orion Black" },
    { nodeId: "black_2", kind: "person", name: "Orion Black" },
    { nodeId: "first", kind: "person", name: "O" },
  );
  store.dictionary.upsert({
    term: "O",
    scopeDomain: "",
    entryType: "alias",
    exampleSpan: "",
    confirmedFrom: null,
    status: "confirmed",
    createdAt: "2026-03-01",
    updatedAt: "2026-03-01",
    ...entry,
  });
  const found = resolveEntity(store, mention({ name: "O", ...fields }));
  expect(found.isNew ? null : found.nodeId).toBe(nodeId);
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
