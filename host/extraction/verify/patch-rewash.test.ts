/*
 * Checks that patchRewash takes from a redo only what replaces flagged items and leaves the rest
 * of the previous answer alone. Small builders make assets and events, answer parses them into a
 * whole result, and flag names the item held back. The redos reuse local ids for other items,
 * because a match goes by name before id, and the later tests follow references through that
 * renumbering.
 */
import { expect, test } from "vitest";
import { AssetResult } from "#model-results";
import { patchRewash } from "./patch-rewash.ts";

/**
 * The description is "old" unless `more` says otherwise, so a test can see which answer an asset
 * came from.
 */
const claim = (id: string, name: string, more: object = {}) => ({
  id,
  assetClass: "knowledge",
  kind: "claim",
  name,
  description: "old",
  evidence: [{ quote: id + name }],
  ...more,
});
const person = (id: string, name: string) => ({
  ...claim(id, name),
  assetClass: "entity",
  kind: "person",
});
/**
 * Has no id unless `more` gives one; such an event is known by its position.
 */
const happening = (title: string, more: object = {}) => ({ eventType: "event", title, ...more });
const answer = (assets: object[], more: object = {}) =>
  AssetResult.parse({ skill: "knowledge-extract", assets, ...more });
/**
 * An array, so that several flags can be spread into one list. patchRewash doesn't read the risk
 * or the dimension.
 */
const flag = (item: { asset: string } | { event: string }) => [
  { ...item, dim: "evidence", risk: 0.9 },
];
const NEW = { description: "new" };

// Bravo (a2) is flagged in each case. " BRAVO " matches by normalised name and takes back the id
// a2. "Better" is a name that the previous answer lacks, so the equal id makes it a rename, while
// "Added" is left out. In the last case a2 is Charlie, which repeats the sound a3, so nothing
// replaces Bravo.
test.each([
  [
    "keeps its name under another id",
    [claim("x", " BRAVO ", NEW), claim("a2", "Charlie", NEW)],
    ["a1 Alpha old", "a2 BRAVO new", "a3 Charlie old"],
  ],
  [
    "gets another name under its id",
    [claim("a2", "Better", NEW), claim("a9", "Added", NEW)],
    ["a1 Alpha old", "a2 Better new", "a3 Charlie old"],
  ],
  [
    "is dropped, and its id goes to the next",
    [claim("a1", "Alpha"), claim("a2", "Charlie")],
    ["a1 Alpha old", "a3 Charlie old"],
  ],
])("a flagged asset that %s", (_, redone, expected) => {
  // Hangs on the flagged asset: it stays when a2 is replaced under its old id and goes when a2 is
  // removed.
  const edges = [{ from: "a2", to: "a3", relation: "supports" }];
  const previous = answer([claim("a1", "Alpha"), claim("a2", "Bravo"), claim("a3", "Charlie")], {
    edges,
  });
  const { result, removed } = patchRewash(previous, answer(redone), flag({ asset: "a2" }));
  expect(
    result.assets.map(({ id, name, description }) => `${id} ${name.trim()} ${description}`),
  ).toEqual(expected);
  const isGone = expected.length === 2;
  expect([removed, result.edges.length]).toEqual(isGone ? [["a2"], 0] : [[], 1]);
  expect(result.dropped.map(({ reason }) => reason)).toEqual(isGone ? ["high_risk"] : []);
});

test("of two views of one name, the sound one never replaces the flagged one", () => {
  const [ann, bob] = ["Ann", "Bob"].map((assertedName) => ({
    assertedBy: "other_person",
    assertedName,
  }));
  const previous = answer([claim("a1", "Tea", ann), claim("a2", "Tea", bob)]);
  // The redo's a1 has the id and name of the flagged asset but the content of the sound a2, so it
  // may not replace it; a1 goes and Bob's view stays single.
  const { result } = patchRewash(
    previous,
    answer([claim("a1", "Tea", bob)]),
    flag({ asset: "a1" }),
  );
  expect(result.assets).toMatchObject([{ id: "a2", assertedName: "Bob" }]);
});

test("the references of a replacing item lead to the same people as in the redo", () => {
  const previous = answer([person("p1", "Ann"), person("p2", "Bob"), claim("a1", "Tea")], {
    memory_events: [happening("Lunch", { id: "v1" }), happening("Walk")],
  });
  // p1 and p2 have changed places in the redo, p3 is new there, and e9 is the former v1. node_7
  // and w0:a1 are ids of neither answer, so they must pass unchanged.
  const references = {
    assertedRef: "p1",
    aboutRefs: ["p2", "p3", "node_7"],
    anchorRef: "p3",
    supersedesRef: "w0:a1",
    eventRefs: ["e9"],
  };
  const redone = answer(
    [person("p1", "Bob"), person("p2", "Ann"), person("p3", "Cy"), claim("a1", "Tea", references)],
    {
      memory_events: [
        happening("Walk", { subjectRef: "p1", participants: ["p3", "p2"] }),
        happening("Lunch", { id: "e9" }),
      ],
    },
  );
  // Walk has no id in the previous answer; as the second event, at index 1, it is called
  // evt_local_1.
  const { result } = patchRewash(previous, redone, [
    ...flag({ asset: "a1" }),
    ...flag({ event: "evt_local_1" }),
  ]);
  expect(result.assets[2]).toMatchObject({
    assertedRef: "p2",
    aboutRefs: ["p1", "node_7"],
    supersedesRef: "w0:a1",
    eventRefs: ["v1"],
  });
  // p3 has no former id, so a single reference to it loses its field, and lists such as aboutRefs
  // lose the entry.
  expect(result.assets[2]).not.toHaveProperty("anchorRef");
  expect(result.memory_events[1]).toMatchObject({
    title: "Walk",
    subjectRef: "p2",
    participants: ["p1"],
  });
});

test("a flagged event that the redo lacks goes, and nothing stems from it any more", () => {
  const memory_events = [happening("Moved", { id: "v1" }), happening("Walk", { id: "v2" })];
  const previous = answer([claim("a1", "Tea", { eventRefs: ["v1", "v2"] })], { memory_events });
  // Walk now bears the flagged id v1, but its name was already in the previous answer, so it
  // doesn't count as Moved renamed.
  const redone = answer([], { memory_events: [happening("Walk", { id: "v1" })] });
  const { result, removed } = patchRewash(previous, redone, flag({ event: "v1" }));
  expect(removed).toEqual(["v1"]);
  expect(result).toMatchObject({ assets: [{ eventRefs: ["v2"] }], memory_events: [{ id: "v2" }] });
});
