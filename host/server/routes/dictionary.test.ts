/*
 * Runs the dictionary routes against a served library to check how doubtful words are asked about,
 * answered, skipped and searched. Before a test, a library is started and one record is stored, to
 * which the proposed words belong through `confirmedFrom`. The tests write words and people
 * straight into the "local" store and look at the result through the routes, so both sides work on
 * the same data. Disposing of the library afterwards keeps one test's words out of the next.
 */
import { afterEach, beforeEach, expect, test } from "vitest";
import { dictionaryRoutes } from "#api";
import { getStoreProvider, type DictionaryEntryInput, type SqliteStoreImpl } from "#store";
import { sampleNode, sampleSource } from "#test/samples/records";
import { serveLibrary } from "#test/served-library";

const { answer, listConfirmed, listPending, remove, restore, skip } = dictionaryRoutes;
let library: Awaited<ReturnType<typeof serveLibrary>>;
let store: SqliteStoreImpl;
let sourceId: string;

beforeEach(async () => {
  library = await serveLibrary();
  store = getStoreProvider().open("local");
  const source = sampleSource({ originalFilename: "call.md" });
  store.sources.insert(source);
  sourceId = source.sourceId;
});
afterEach(() => library[Symbol.asyncDispose]());

const at = "2026-03-01T08:00:00.000Z";
/**
 * `more` is spread last, so a test can override a default such as the type or the status. The
 * result is the entry's id, which the routes take as `entryId`.
 */
const propose = (term: string, more: Partial<DictionaryEntryInput> = {}) =>
  store.dictionary.upsert({
    term,
    scopeDomain: "",
    targetNodeId: null,
    entryType: "term",
    exampleSpan: "",
    confirmedFrom: sourceId,
    status: "pending",
    createdAt: at,
    updatedAt: at,
    ...more,
  });

function addPerson(name: string, aliases: string[] = []): string {
  const node = sampleNode({ kind: "person", name, aliases });
  store.graph.writeNode(node, name);
  return node.nodeId;
}

const answerTo = (entryId: string, choice: string) =>
  library.ask(answer, { params: { entryId }, body: { choice } });
const questions = async () => (await library.ask(listPending)).body.items.map(({ term }) => term);
const confirmed = async () => (await library.ask(listConfirmed)).body.items;

test("an answer settles the word under every spelling and names the person meant", async () => {
  const li = addPerson("Li Lei", ["Leilei"]);
  const word = propose("Old Li");
  propose("OLD LI");
  propose("Lao Li", { aliases: ["old li"] });
  propose("old li", { entryType: "abbr" });
  // Four proposals make three questions. The answer below settles those of type "term" together,
  // while the abbreviation "old li" stays open because its `entryType` differs.
  expect((await library.ask(listPending)).body).toMatchObject({ total: 3, pendingTotal: 3 });

  // The spaces and the small letters don't matter: " leilei " finds the person through the alias
  // "Leilei".
  expect((await answerTo(word, " leilei ")).body).toEqual({ ok: true });
  expect(await questions()).toEqual(["old li"]);
  expect(await confirmed()).toMatchObject([
    { entryId: word, candidates: [{ nodeId: li, name: "Li Lei", hint: "" }] },
  ]);
  // Confirming also teaches the person the word, as a new alias.
  expect(store.graph.getNode(li)!.aliases).toContain("Old Li");

  // A confirmed meaning can be changed in the same way.
  await answerTo(word, "a neighbour");
  // A choice that fits no known person is kept as free text, which then serves as both id and
  // name, with the hint "Manual".
  expect(await confirmed()).toMatchObject([
    { candidates: [{ nodeId: "a neighbour", name: "a neighbour", hint: "Manual" }] },
  ]);
  await library.ask(remove, { params: { entryId: word } });
  expect(await confirmed()).toEqual([]);
  // Removal forgets the answer too, so the same word can become a question again.
  propose("Old Li");
  expect(await questions()).toContain("Old Li");
});

/**
 * Writes the confirmed entry directly, without the answer route and what `confirmWord` does
 * besides.
 */
const confirm = (term: string, targetNodeId: string, aliases: string[] = []) =>
  propose(term, { status: "confirmed", targetNodeId, aliases });
/** How many words hold the text, and the first two. */
async function search(q?: string) {
  const { body } = await library.ask(listConfirmed, { query: { limit: 2, q } });
  return [body.total, ...body.items.map(({ term }) => term)];
}

test("a search finds confirmed words beyond the first page, by spelling or meaning", async () => {
  const li = addPerson("Li Lei");
  confirm("Boss", li);
  confirm("li lei", li); // Explains nothing, and is not listed.
  confirm("Kiln", "the old oven", ["Ofen"]);
  for (const n of [1, 2, 3]) confirm(`word ${n}`, "a meaning");
  // The five are "Boss", "Kiln" and the three numbered words. The limit of 2 cuts the items but
  // not the total.
  expect(await search()).toEqual([5, "Boss", "Kiln"]);
  expect(await search("WORD")).toEqual([3, "word 1", "word 2"]);
  // "Boss" is found by the name of the person it stands for, "Kiln" below by its alias and by a
  // part of its meaning.
  expect(await search(" li lei ")).toEqual([1, "Boss"]);
  expect(await search("ofen")).toEqual([1, "Kiln"]);
  expect(await search("oven")).toEqual([1, "Kiln"]);
  expect(await search("nothing")).toEqual([0]);
});

test("a rejected word is not asked about under another spelling either", async () => {
  const word = propose("API");
  propose("a p i");
  // A blank choice is refused and changes nothing, so the word is still there to be rejected in
  // the next step.
  expect(await answerTo(word, " ")).toMatchObject({
    status: 400,
    body: { code: "dictionary_target_required" },
  });
  await answerTo(word, "reject");
  expect(await questions()).toEqual([]);
  expect(await answerTo("gone", "reject")).toMatchObject({
    status: 400,
    body: { code: "dictionary_entry_not_found" },
  });
});

test("a word is skipped in one record and brought back", async () => {
  const entryId = propose("Q3");
  const params = { entryId };
  await library.ask(skip, { params, body: { sourceId } });
  expect(await questions()).toEqual([]);
  const skipped = await library.ask(listPending, { query: { state: "skipped" } });
  expect(skipped.body).toMatchObject({
    items: [{ status: "skipped", sources: [{ sourceId, title: "call" }] }],
    skippedTotal: 1,
  });
  await library.ask(restore, { params, body: { sourceId } });
  expect(await questions()).toEqual(["Q3"]);
  // A record that the word doesn't belong to gets its own code, so it can be told from an unknown
  // entry.
  expect(await library.ask(skip, { params, body: { sourceId: "gone" } })).toMatchObject({
    status: 400,
    body: { code: "dictionary_source_scope_invalid" },
  });
});
