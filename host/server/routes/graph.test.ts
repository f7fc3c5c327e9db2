/*
 * Checks what the user sees of the memory graph, and what becomes of it after corrections,
 * reviews, joins, splits and deletions. The helpers `note`, `event`, `person` and `group` write
 * memories and topics straight into the store of a freshly served library. The tests then act
 * through routes or store functions and read the result back, mostly through the routes. Many of
 * them keep ids from before a change, because links to old nodes, edges and topics must afterwards
 * lead on, be refused or disappear.
 */
import { afterEach, beforeEach, expect, test } from "vitest";
import { graphRoutes, growthRoutes, sourceRoutes, type BodyOf } from "#api";
import { deleteMemorySources, joinEntities, recordAttitude } from "#managing";
import { reproject, withMemoryTx } from "#memory";
import { getStoreProvider, newId, nowIso, type Assertion, type SqliteStoreImpl } from "#store";
import { remember } from "#test/samples/memory";
import { sampleEdge, sampleNode } from "#test/samples/records";
import { serveLibrary } from "#test/served-library";
import {
  completeDiscoveryAnswer,
  materializeSemanticTopic,
  readSemanticMembers,
  stageDiscovery,
} from "#topics";

const { cluster, node, overview, read, search, updateNode } = graphRoutes;
const { decideReview, entityProfile, operateEdge, operateTopic, reviews } = growthRoutes;

let library: Awaited<ReturnType<typeof serveLibrary>>;
let store: SqliteStoreImpl;

beforeEach(async () => {
  library = await serveLibrary();
  store = getStoreProvider().open("local");
});
afterEach(() => library[Symbol.asyncDispose]());

/**
 * Stores a claim whose name is also its description. `more` comes last, so a test can turn the
 * claim into an opinion or tie it to a person.
 */
const note = (name: string, more: Partial<Assertion> = {}) =>
  remember(store, { name, description: name, assetClass: "knowledge", kind: "claim", ...more });
const event = (title: string, more: Partial<Assertion> = {}) =>
  remember(store, { title, body: title, subjectKind: "self", ...more }, { memoryKind: "event" });
/**
 * `content` is the text of the record that mentions the person. It matters where mentions are
 * counted or redacted.
 */
const person = (name: string, content = name) =>
  remember(store, { name, assetClass: "entity", kind: "person" }, { content });
/**
 * An opinion whose holder isn't known, which makes it a question for the review queue.
 */
const UNHELD = { assetClass: "cognition", kind: "opinion", assertedBy: "unknown" } as const;

/** A topic of so many new notes and one event. */
function topicOf(name: string, notes: number) {
  const noteIds = Array.from({ length: notes }, (_, n) => note(`${name} ${n}`).memoryId);
  const ids = [...noteIds, event(name).memoryId];
  return { nodeId: group(name, 2, ids), noteIds, ids };
}

/**
 * Tier 2 gathers notes and events, tier 1 gathers topics of tier 2, as "drinks" does further down.
 * An id that `readSemanticMembers` doesn't return is left out without an error.
 */
function group(name: string, tier: 1 | 2, ids: string[]): string {
  const nodeId = newId("node");
  const members = readSemanticMembers(store, nowIso(), tier === 1).filter(({ ref }) =>
    ids.includes(ref.id),
  );
  const times = { now: nowIso(), stableSince: nowIso() };
  const found = { cosineSimilarity: 0.9, embeddingModelRevision: "test", ...times };
  materializeSemanticTopic(store, { nodeId, tier, name, description: name, members, ...found });
  return nodeId;
}

test("the overview keeps its budget, and a cluster brings the rest", async () => {
  // With its event the topic has 13 members.
  const tea = topicOf("tea", 12);
  const alone = note("alone").memoryId;
  person("陈默");
  const { body } = await library.ask(overview, { query: { budget: 5 } });
  expect(body.nodes).toHaveLength(5);
  // The budget of 5 is spent on the topic, three of its notes and the lone note. The total of 14
  // is the topic, its 12 notes and the lone note, so neither the event nor the person is counted.
  expect(body).toMatchObject({
    clusters: [{ rootId: tea.nodeId, memberCount: 12, shownCount: 3 }],
    total: { nodes: 14, edges: 12, orphans: 1, shownOrphans: 1 },
    edges: Array.from({ length: 3 }, () => ({ family: "parent", fromNodeId: tea.nodeId })),
  });
  // The node's own count takes in the event, hence 13 here against 12 in the list of clusters.
  expect(body.nodes.find(({ nodeId }) => nodeId === tea.nodeId)).toMatchObject({
    degree: 12,
    cluster: { memberCount: 13, composition: { fact: 12, memory: 1 } },
  });
  const open = async (rootId: string) => library.ask(cluster, { params: { rootId } });
  expect((await open(tea.nodeId)).body.nodes).toHaveLength(13);
  // "orphans" is a reserved id that opens the notes without a topic. An ordinary note, tried next,
  // isn't a cluster and gives 404.
  expect((await open("orphans")).body.nodes).toMatchObject([{ nodeId: alone, depth: 99 }]);
  expect((await open(alone)).status).toBe(404);
});

test("a link between new nodes is drawn however many old edges there are", () => {
  const write = (nodeId: string, visibility: "hidden" | "normal") =>
    store.graph.writeNode(
      sampleNode({ nodeId, ...(visibility === "hidden" && { visibility }) }),
      "",
    );
  // A single transaction spares SQLite a commit for each of the 50,000 edges.
  store.transaction(() => {
    for (const id of ["old", "older"]) write(id, "hidden");
    for (const id of ["new", "newer"]) write(id, "normal");
    // These edges join hidden nodes and are written first. A reading that cut off the edges before
    // leaving out hidden nodes would lose the one new link.
    for (let n = 0; n < 50_000; n++) {
      store.graph.writeEdge(sampleEdge({ fromNodeId: "old", toNodeId: "older" }));
    }
    store.graph.writeEdge(sampleEdge({ fromNodeId: "new", toNodeId: "newer" }));
  });
  expect(store.graph.readGraph().edges).toMatchObject([{ fromNodeId: "new" }]);
}, 30_000);

test("the relations view joins the user to who is mentioned, and follows a redaction", async () => {
  // The text names the person three times, which gives the `mentionCount` of 3 below.
  const { memoryId, sourceId, chunkId } = person("陈默", "陈默来了。陈默说完，陈默就走了。");
  const relations = async () => (await library.ask(read, { query: { view: "relations" } })).body;
  expect(await relations()).toMatchObject({
    nodes: [{ nodeId: "self", name: "Me" }, { attention: { mentionCount: 3 } }],
    edges: [{ edgeId: `attention:${memoryId}`, weight: 0.75 }],
  });
  // The user's own node is named in the language of the request: "Me" above, "我" here.
  const headers = { authorization: `Bearer ${library.server.token}`, "accept-language": "zh" };
  const inChinese = await library.fetch("/api/graph?view=relations", { headers });
  expect(await inChinese.text()).toContain('"name":"我"');
  // Counted from 0, positions 10 and 11 hold the third mention, as `end` is not included. Two
  // mentions remain.
  const body = { chunkId, start: 10, end: 12 };
  await library.ask(sourceRoutes.redact, { params: { sourceId }, body });
  expect((await relations()).nodes[1]!.attention!.mentionCount).toBe(2);
});

test("what its record no longer says when it is read again leaves the graph", async () => {
  const [stays, goes] = [note("stays"), note("goes")];
  // Imitates a second reading of the record: the contribution is retired, then the node is
  // projected again from what is left. With nothing left to support it, the node drops out of the
  // graph.
  store.contributions.setStatus([goes.contribId], "retired", nowIso());
  withMemoryTx(store, "read again", (changes) =>
    reproject(store, "node", goes.memoryId, "read again", changes),
  );
  expect((await library.ask(read)).body.nodes).toMatchObject([{ nodeId: stays.memoryId }]);
});

test("a profile holds what is said of the entity and what happened with it", async () => {
  const entityId = person("陈默").memoryId;
  const about = { aboutEntityIds: [entityId] };
  note("He paints", about);
  note("I trust him", { ...about, ...UNHELD, assertedBy: "user", stance: "endorsed" });
  // First held by the person, this opinion is given to the user further down and so must be
  // missing from the profile.
  const corrected = note("Tea is better", {
    ...UNHELD,
    assertedBy: "other_person",
    assertedEntityId: entityId,
  });
  const dated = { participants: [entityId], timeStatus: "bound", timePrecision: "year" } as const;
  // Without a date, this event comes last in the profile, after 2024 and 2020.
  event("Some day", { participants: [entityId] });
  for (const occurredAt of ["2020", "2024"])
    event(occurredAt, { ...dated, participants: [entityId], occurredAt });
  // The person is the subject of this event but not a participant, so it is listed under
  // `otherEvents`.
  event("His wedding", { subjectKind: "entity", subjectId: entityId });
  const params = { nodeId: corrected.memoryId, contribId: corrected.contribId };
  await library.ask(growthRoutes.attributeClaim, { params, body: { decision: "self" } });

  expect((await library.ask(entityProfile, { params: { entityId } })).body).toMatchObject({
    knowledge: [{ name: "He paints" }],
    cognitions: [{ name: "I trust him" }],
    memories: [{ title: "2024" }, { title: "2020" }, { title: "Some day" }],
    otherEvents: [{ title: "His wedding" }],
  });
  // The id of an opinion has no profile, as it isn't an entity.
  expect((await library.ask(entityProfile, { params: { entityId: params.nodeId } })).status).toBe(
    404,
  );
});

test("a joined person and the quotes about them are found by the ids that older answers hold", async () => {
  const [tom, brandt, thomas] = ["Tom", "Mr Brandt", "Thomas Brandt"].map((name) => person(name));
  const [evidence] = store.evidence.listByMemory("node", tom!.memoryId);
  // Two joins in a row: Tom goes into Mr Brandt, who then goes into Thomas Brandt. Tom's id must
  // be followed over both steps.
  for (const [{ memoryId: keepId }, other] of [
    [brandt!, tom!],
    [thomas!, brandt!],
  ] as const) {
    joinEntities(store, { keepId, otherIds: [other.memoryId] });
  }
  const { body } = await library.ask(node, { params: { nodeId: tom!.memoryId } });
  expect(body).toMatchObject({ nodeId: thomas!.memoryId, name: "Thomas Brandt" });
  // After the joins the quote has a new id, which begins with the old one followed by "_r", so the
  // old id can still be matched to it.
  const begins = expect.stringMatching(`^${evidence!.evidenceId}_r`);
  expect(body.evidence).toContainEqual(
    expect.objectContaining({ evidenceId: begins, status: "active" }),
  );
});

test("the very next read shows a correction, also one that raises no revision", async () => {
  const params = { nodeId: note("绿茶").memoryId };
  const drawn = async () => (await library.ask(overview)).body.nodes[0];
  // Reads the graph once before the change, so that an answer kept from this reading would be
  // caught as out of date.
  await drawn();
  const renamed = await library.ask(updateNode, { params, body: { name: "龙井" } });
  // A new name raises the revision. New tags don't, as the null below shows, yet the next reading
  // must show them as well.
  expect(renamed.body.revision).toBe(store.changes.currentRevision());
  expect(await drawn()).toMatchObject({ name: "龙井" });
  // The empty list comes last and checks that tags can be taken away again.
  for (const tags of [["茶"], ["春"], []]) {
    expect((await library.ask(updateNode, { params, body: { tags } })).body.revision).toBeNull();
    expect(await drawn()).toMatchObject({ tags });
  }
  // The name set by the user is locked; the tags, though also set by the user, are not.
  expect((await library.ask(node, { params })).body.userLockedFields).toEqual(["name"]);
  expect((await library.ask(search, { query: { q: "龙井" } })).body.hits).toMatchObject([params]);
  // A single character is enough to find the name, while a blank query finds nothing instead of
  // everything.
  expect((await library.ask(search, { query: { q: "龙" } })).body.hits).toMatchObject([params]);
  expect((await library.ask(search, { query: { q: " " } })).body.hits).toEqual([]);
});

test("a node's card goes on to the user's attitude towards it", async () => {
  const { memoryId: nodeId, contribId } = note("Tea is better");
  const { result } = recordAttitude(store, {
    targetKind: "node",
    targetId: nodeId,
    stance: "opposed",
    reason: "",
  });
  const { body } = await library.ask(node, { params: { nodeId } });
  // The attitude follows the note's own contribution in its history. It is a node of its own that
  // points at the note, hence the direction "in".
  expect(body.evolution).toMatchObject([{ contribId }, { stance: "opposed" }]);
  expect(body.neighbors).toMatchObject([{ nodeId: result.nodeId, direction: "in" }]);
});

test("the card of a view shows what the user thinks of it now", async () => {
  const { memoryId } = note("Loans", {
    assetClass: "cognition",
    kind: "opinion",
    assertedBy: "user",
    stance: "opposed",
  });
  // Here the target is the user's own view, not a note about the world as in the test above.
  const judge = { targetKind: "node", targetId: memoryId, stance: "endorsed" } as const;
  recordAttitude(store, judge);
  const { body } = await library.ask(node, { params: { nodeId: memoryId } });
  // The new stance replaces the old one on the card. The old one stays in the history with an end
  // date, and the present one is known by its null `validTo`.
  expect(body).toMatchObject({
    stance: "endorsed",
    evolution: [{ validTo: expect.any(String) }, { stance: "endorsed", validTo: null }],
  });
});

/**
 * Gives the open reviews as ids, in the order in which the route lists them.
 */
const queue = async (query = {}) =>
  (await library.ask(reviews, { query })).body.items.map(({ reviewId }) => reviewId);

test("a review is decided once, and only with a fitting answer", async () => {
  const view = note("Tea is better", UNHELD);
  const { memoryId: eventId, sourceId } = event("Moved", { subjectKind: "unknown" });
  const entityId = person("陈默").memoryId;
  // The id of a review is made of its kind and what it is about: the contribution for a holder,
  // the event for a subject.
  const [holder, subject] = [`attribution:${view.contribId}`, `subject:${eventId}`];
  expect(await queue()).toEqual([holder, subject]);
  expect(await queue({ sourceId })).toEqual([subject]);

  // The order matters. Four unfitting answers must leave both reviews open, then each is decided,
  // and a second decision on either finds nothing.
  const steps = [
    [holder, { decision: "confirmed" }, 400],
    [holder, { decision: "other", entityId: view.memoryId }, 400],
    [holder, { decision: "self", applyToSource: true }, 400],
    [subject, { decision: "other" }, 400],
    [holder, { decision: "other", entityId }, 200],
    [subject, { decision: "self" }, 200],
    [holder, { decision: "self" }, 404],
    [subject, { decision: "self" }, 404],
  ] as const;
  for (const [reviewId, body, status] of steps) {
    expect((await library.ask(decideReview, { params: { reviewId }, body })).status).toBe(status);
  }
  expect(await queue()).toEqual([]);
  // The decision has reached the node itself, which now names the person as holder.
  expect(store.graph.getNode(view.memoryId)).toMatchObject({ assertedEntityId: entityId });
});

const operate = (nodeId: string, body: BodyOf<typeof operateTopic>) =>
  library.ask(operateTopic, { params: { nodeId }, body });

/**
 * Reads the members from the topic's card, as the user would see them.
 */
const membersOf = async (id: string) =>
  (await library.ask(node, { params: { nodeId: id } })).body.topicMembers.map((m) => m.id);

test("a split leaves the events with the rest, and its halves can be merged again", async () => {
  const { nodeId, noteIds, ids } = topicOf("tea", 12);
  const split = { operation: "split", name: "green" } as const;
  // A split is refused for an id that isn't a member, and also when it would take out all twelve
  // notes, leaving the event by itself.
  for (const memberIds of [["other"], noteIds]) {
    expect((await operate(nodeId, { ...split, memberIds })).status).toBe(400);
  }

  // Four notes go to "green"; the other eight and the event stay together as the rest, so the 13
  // members are divided 4 to 9.
  const halves = await operate(nodeId, { ...split, memberIds: noteIds.slice(0, 4) });
  const [green = "", rest = ""] = halves.body.nodeIds;
  expect([...(await membersOf(green)), ...(await membersOf(rest))].toSorted()).toEqual(
    ids.toSorted(),
  );
  // The split has ended the original topic, so its id can no longer be worked on.
  expect(await operate(nodeId, { operation: "dissolve" })).toMatchObject({
    status: 400,
    body: { error: "This topic no longer exists" },
  });
  // The target of a merge keeps its id and takes over the members, 13 again.
  const merged = await operate(green, { operation: "merge", targetId: rest });
  expect(merged.body.nodeIds).toEqual([rest]);
  expect(await membersOf(rest)).toHaveLength(13);
});

/** The topics that a card names, and how many members it counts. */
const topicsOn = async (nodeId: string) => {
  const { neighbors, cluster } = (await library.ask(node, { params: { nodeId } })).body;
  const ids = neighbors.filter(({ assetClass }) => assetClass === "nav").map((n) => n.nodeId);
  // A set leaves the order of the neighbours out of the comparison. For a node without a cluster,
  // `count` is undefined.
  return { ids: new Set(ids), count: cluster?.memberCount };
};

test("no card names a topic that has ended, or whose name went with a deleted record", async () => {
  const topics = ["tea", "wine", "beer", "milk"].map((name) => topicOf(name, 11));
  const [tea, wine, ...others] = topics.map(({ nodeId }) => nodeId) as [string, string];
  // A topic of topics, whose members are the four made above.
  const drinks = group("drinks", 1, [tea, wine, ...others]);
  expect(await topicsOn(drinks)).toEqual({ ids: new Set([tea, wine, ...others]), count: 4 });
  // The merge ends "tea", so "drinks" must go from four members to three, on its card and in its
  // list.
  await operate(tea, { operation: "merge", targetId: wine });
  expect(await topicsOn(drinks)).toEqual({ ids: new Set([wine, ...others]), count: 3 });
  expect(await membersOf(drinks)).toHaveLength(3);

  // These two notes belong to "beer", which the merge hasn't touched.
  const [first = "", second = ""] = topics[2]!.noteIds;
  expect((await topicsOn(first)).ids.size).toBe(1);
  const { sourceId } = store.contributions.listByMemory("node", second)[0]!;
  // Deletes the record behind the second note. The first note survives, but the topic's name
  // rested partly on what is now deleted, so the first note's card must not show it any more.
  deleteMemorySources(store, { sourceIds: [sourceId!], mode: "exclusive" });
  expect((await topicsOn(first)).ids.size).toBe(0);
});

test("a citation is flipped, and the old one is history", async () => {
  const ends = { fromNodeId: note("a").memoryId, toNodeId: note("b").memoryId };
  const stated = { ...ends, relation: "supports", scope: { level: "task" } } as const;
  // The id is computed from the two ends, the relation and the scope, so it is known before the
  // edge is written.
  const params = { edgeId: store.graph.edgeIdFor(stated) };
  remember(store, stated, { memoryKind: "edge", memoryId: params.edgeId });
  // Kept because the flipped edge has another id, while the history is asked for by relation.
  const { relationId } = store.graph.getEdge(params.edgeId)!;

  const { edgeId } = (await library.ask(operateEdge, { params, body: { operation: "flip" } })).body;
  // Flipping "supports" gives "contradicts". The result is a new edge, and the old one is no
  // longer drawn.
  expect((await library.ask(read)).body.edges).toMatchObject([
    { edgeId, relation: "contradicts", family: "citation" },
  ]);
  const history = await library.ask(graphRoutes.relationHistory, { params: { relationId } });
  expect(history.body.versions).toMatchObject([{ status: "expired" }]);
  // Flipping again under the old id is refused, so a repeated request can't turn the citation
  // back.
  expect(await library.ask(operateEdge, { params, body: { operation: "flip" } })).toMatchObject({
    status: 400,
    body: { error: "This reference has changed; refresh and try again" },
  });
});

test("a link that an answer has proven is drawn as a discovery", async () => {
  const [a, b] = [note("salt"), note("glaze")];
  const run = { sessionId: "session", runId: "run" };
  const ends = { fromNodeId: a.memoryId, toNodeId: b.memoryId };
  const evidence = { fromEvidenceIds: [a.evidenceId], toEvidenceIds: [b.evidenceId] };
  // The quote must be found in the answer, so the same words are used in `answerText` below.
  const said = { reason: "Salt glazes", answerQuote: "Salt glazes", confidence: 0.9 };
  // The link is staged first and isn't a discovery yet. The same session and run then tie it to
  // the answer that proves it.
  stageDiscovery(store, { ...ends, ...evidence, ...said }, run);
  // The answer contains the quote, cites the evidence of both ends, and both notes and their
  // evidence count as read. With this the staged link is accepted.
  const [found] = completeDiscoveryAnswer(store, {
    ...run,
    messageId: "answer",
    answerText: `Salt glazes [[ev:${a.evidenceId}]] [[ev:${b.evidenceId}]]`,
    readNodeIds: new Set(Object.values(ends)),
    readEvidenceIds: new Set([a.evidenceId, b.evidenceId]),
  });
  const { edges } = (await library.ask(read, { query: { view: "knowledge" } })).body;
  // The edge carries the id of the proposal, which leads from the drawn link back to how it was
  // found.
  expect(edges).toMatchObject([{ family: "discovery", discoveryId: found!.proposalId }]);
});
