/*
 * Runs the dictionary store against a database to check that a word has one entry, yet is asked
 * about and answered record by record. Each test opens a store or database of its own, four of
 * them through `libraryWithWord`, then writes proposals, answers or skips them, and reads back
 * what still waits. Within a test the calls build on one another, so their order matters.
 */
import { expect, test } from "vitest";
import type { DictionaryEntryInput } from "./dictionary-entries.ts";
import { SqliteDictionaryStore } from "./dictionary.ts";
import { sampleSource } from "#test/samples/records";
import { openTestDatabase, openTestStore } from "#test/samples/store";

/**
 * Both times are fixed, so entries from here tie on `created_at` and lists fall back to sorting by
 * term. Without an `entryId` in `fields`, the store makes one up.
 */
function proposal(fields: Partial<DictionaryEntryInput> = {}): DictionaryEntryInput {
  return {
    term: "LTM",
    scopeDomain: "",
    targetNodeId: null,
    entryType: "abbr",
    exampleSpan: "",
    confirmedFrom: null,
    status: "pending",
    createdAt: "2026-01-01T00:00:00.000Z",
    updatedAt: "2026-01-01T00:00:00.000Z",
    ...fields,
  };
}

/**
 * With no ids the `sourceIds` key is left out rather than set to an empty list: the store takes a
 * candidate without it as belonging to the entry's `confirmedFrom` record.
 */
const candidate = (label: string, nodeId: string | null, ...sourceIds: string[]) => ({
  label,
  nodeId,
  reason: "",
  ...(sourceIds.length > 0 && { sourceIds }),
});

/** A word met in two records, each with its own meaning and example. */
function libraryWithWord() {
  const store = openTestStore();
  for (const sourceId of ["A", "B"]) store.sources.insert(sampleSource({ sourceId }));
  const { dictionary } = store;
  const word = {
    entryId: "ltm",
    candidates: [
      candidate("Memory", "N", "A"),
      candidate("Market", "M", "B"),
      candidate("Somewhere", null),
    ],
  };
  // The order of the two writes matters. The second overwrites the row under the same id, so "in
  // B" survives only in what the store remembered for record B.
  dictionary.upsert(proposal({ ...word, confirmedFrom: "B", exampleSpan: "in B" }));
  dictionary.upsert(
    proposal({ ...word, confirmedFrom: "A", exampleSpan: "in A", targetNodeId: "N" }),
  );
  return { store, dictionary };
}

test("each record shows its own example and meanings, and is answered on its own", () => {
  const { dictionary } = libraryWithWord();
  const shown = () =>
    dictionary.reviewOccurrences().map(({ entry, sourceId, status }) => ({
      sourceId,
      status,
      example: entry.exampleSpan,
      target: entry.targetNodeId,
      labels: entry.candidates.map(({ label }) => label),
    }));
  // "Somewhere" names no source, so it shows up only here, in the record that the row's
  // `confirmedFrom` names after the second write.
  const inA = {
    sourceId: "A",
    status: "pending",
    example: "in A",
    target: "N",
    labels: ["Memory", "Somewhere"],
  };
  const inB = {
    sourceId: "B",
    status: "pending",
    example: "in B",
    target: null,
    labels: ["Market"],
  };
  expect(shown()).toEqual([inA, inB]);
  // A skip is kept per record: B changes its status while A goes on waiting with the same content.
  expect(dictionary.setSourceState("ltm", "B", "skipped")).toBe(true);
  expect(shown()).toEqual([inA, { ...inB, status: "skipped" }]);
  expect([dictionary.countPendingBySource("A"), dictionary.countPendingBySource("B")]).toEqual([
    1, 0,
  ]);
  // A record where nothing waits is missing from the map, not present with 0.
  expect(dictionary.countPendingBySources()).toEqual(new Map([["A", 1]]));
  expect(dictionary.listPendingBySource("B")).toEqual([]);
  expect(dictionary.listPendingBySource("B", 50, true).map((entry) => entry.entryId)).toEqual([
    "ltm",
  ]);
  // Once the word is skipped in both records, no occurrence is pending and the entry drops out of
  // `listPending`, though its row is still pending.
  dictionary.setSourceState("ltm", "A", "skipped");
  expect(dictionary.listPending()).toEqual([]);
  expect(dictionary.setSourceState("ltm", "gone", "skipped")).toBe(false);
});

test("a skipped word can be brought back after its entry has gone", () => {
  const { dictionary } = libraryWithWord();
  dictionary.setSourceState("ltm", "B", "skipped");
  dictionary.remove("ltm");
  // Removing the row leaves the remembered states. The skip in B is still listed, while A, which
  // was merely waiting, is not.
  expect(dictionary.reviewOccurrences().map((each) => [each.sourceId, each.status])).toEqual([
    ["B", "skipped"],
  ]);
  // With no row left, going back to pending also writes the entry anew from B's snapshot, hence
  // `confirmedFrom: "B"` below.
  expect(dictionary.setSourceState("ltm", "B", "pending")).toBe(true);
  expect(dictionary.get("ltm")).toMatchObject({ status: "pending", confirmedFrom: "B" });
  dictionary.confirm("ltm", "N");
  expect(dictionary.reviewOccurrences()).toEqual([]);
  // Confirming cleared the states, and an entry that is no longer pending refuses any change per
  // record.
  expect(dictionary.setSourceState("ltm", "B", "pending")).toBe(false);
});

test("a word goes with its last record", () => {
  const { store, dictionary } = libraryWithWord();
  store.admin.deleteSources(["A"], "source_only");
  // The row named A as its primary source, so B's example takes over. "Memory" came from A alone
  // and "Somewhere" hung on the primary source, so both go and "Market" stays.
  expect(dictionary.get("ltm")).toMatchObject({
    confirmedFrom: "B",
    exampleSpan: "in B",
    candidates: [candidate("Market", "M", "B")],
  });
  store.admin.deleteSources(["B"], "source_only");
  expect(dictionary.get("ltm")).toBeNull();
});

test("a proposal never reopens an answer, and adds no question to its record", () => {
  const { dictionary } = libraryWithWord();
  dictionary.confirm("ltm", "N");
  const confirmed = dictionary.get("ltm");
  expect(confirmed).toMatchObject({ status: "confirmed", targetNodeId: "N" });
  // The first id meets the confirmed entry directly, the second finds it by term, domain, type and
  // version. Both return "ltm" without writing.
  for (const entryId of ["ltm", "another"]) {
    expect(dictionary.upsert(proposal({ entryId, confirmedFrom: "A" }))).toBe("ltm");
  }
  expect(dictionary.get("ltm")).toEqual(confirmed);
  expect(dictionary.reviewOccurrences()).toEqual([]);
});

test("the same word under another id joins the entry that is there", () => {
  const { dictionary } = openTestStore();
  dictionary.upsert(proposal({ entryId: "plain", aliases: ["ltm"] }));
  dictionary.upsert(
    proposal({
      entryId: "scoped",
      scopeDomain: "work",
      targetNodeId: "N",
      candidates: [candidate("Memory", "N")],
    }),
  );
  // The id points to one entry and the domain to another. The word decides: the proposal is joined
  // into "scoped", and "plain" stays as it was.
  const again = proposal({
    entryId: "plain",
    scopeDomain: "work",
    candidates: [candidate("Market", null)],
  });
  expect(dictionary.upsert(again)).toBe("scoped");
  expect(dictionary.pendingRows()).toHaveLength(2);
  expect(dictionary.get("plain")).toMatchObject({ scopeDomain: "", aliases: ["ltm"] });
  expect(dictionary.get("scoped")).toMatchObject({
    targetNodeId: "N",
    candidates: [candidate("Market", null), candidate("Memory", "N")],
  });
  // A proposal without aliases keeps those already stored, while the other fields are overwritten.
  dictionary.upsert(proposal({ entryId: "plain", exampleSpan: "later" }));
  expect(dictionary.get("plain")).toMatchObject({ exampleSpan: "later", aliases: ["ltm"] });
});

test("a confirmed word is found as it is written; a pending one however it is written", () => {
  const { dictionary } = openTestStore();
  const entryId = dictionary.upsert(proposal({ aliases: ["Long Term"], scopeDomain: "work" }));
  expect(entryId).toMatch(/^dict_/);
  // Pending words are looked up by normalized keys, so "longterm" meets the alias "Long Term".
  // After confirming, `lookup` compares the exact text and no longer finds it.
  expect(dictionary.listPendingByTerm("longterm", "abbr")).toHaveLength(1);
  expect(dictionary.listPendingByTerm("longterm", "alias")).toEqual([]);
  dictionary.confirm(entryId, "N");
  expect(dictionary.confirmedTargets("Long Term")).toEqual(["N"]);
  expect(dictionary.confirmedTargets("longterm")).toEqual([]);
  expect(dictionary.lookup("LTM", "work")).toHaveLength(1);
  expect(dictionary.lookup("LTM", "home")).toEqual([]);
});

test("one damaged row leaves the other words readable", () => {
  const db = openTestDatabase();
  const dictionary = new SqliteDictionaryStore(db);
  for (const entryId of ["damaged", "odd", "sound"]) {
    // Each entry needs its own term, since equal terms would be joined into one; the shared alias
    // is what `lookup` matches.
    dictionary.upsert(proposal({ entryId, term: entryId, aliases: ["LTM"], status: "confirmed" }));
  }
  db.exec("UPDATE user_dictionary SET aliases = '[', candidates = '{' WHERE entry_id = 'damaged'");
  // Reading tidies the lists: texts are trimmed, blanks, repeats and wrong types dropped. " LTM "
  // and "LTM" become one alias, and the node id 7 becomes null.
  db.exec(`UPDATE user_dictionary SET aliases = '[" LTM ", 5, "LTM", ""]', candidates =
    '[null, {"label": " "}, {"label": " M ", "nodeId": 7, "sourceIds": ["a", "", "a"]}]'
    WHERE entry_id = 'odd'`);
  expect(dictionary.lookup("LTM").map((entry) => entry.entryId)).toEqual(["odd", "sound"]);
  expect(dictionary.get("damaged")).toMatchObject({ aliases: [], candidates: [] });
  expect(dictionary.get("odd")).toMatchObject({
    aliases: ["LTM"],
    candidates: [{ label: "M", nodeId: null, reason: "", sourceIds: ["a"] }],
  });
});

test("each word is shown as new once", () => {
  const { dictionary } = openTestStore();
  for (const term of ["c", "a", "b"]) dictionary.upsert(proposal({ entryId: term, term }));
  dictionary.markPresented(["a"]);
  // Terms sort as a, b, c. With "a" presented, "b" comes first; listing it doesn't mark it, but
  // rejecting it takes it off the list.
  expect(dictionary.listUnpresented(1).map((entry) => entry.term)).toEqual(["b"]);
  dictionary.reject("b");
  expect(dictionary.listUnpresented().map((entry) => entry.term)).toEqual(["c"]);
});
