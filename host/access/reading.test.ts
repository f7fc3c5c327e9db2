import { expect, test } from "vitest";
import type { SqliteStoreImpl } from "#store";
import { remember } from "#test/samples/memory";
import { sampleContribution, sampleEvidence, sampleSource } from "#test/samples/records";
import { openTestStore } from "#test/samples/store";
import type { RecallPurpose } from "#vocabulary";
import {
  buildChunkHit,
  buildEventHit,
  buildNodeHit,
  hitContext,
  visibleClaims,
  type HitContext,
  type ReadEnvironment,
} from "./index.ts";

type Reader = Partial<ReadEnvironment> & { purpose?: RecallPurpose; session?: boolean };

function reader(store: SqliteStoreImpl, fields: Reader = {}): HitContext {
  const { purpose = "background", session = false, ...environment } = fields;
  return hitContext(
    { store, sessionId: null, allowSoftOnly: false, ...environment },
    purpose,
    session,
  );
}

/** The hit's tags, or the rule that refused it. */
function outcome(context: HitContext, nodeId: string) {
  const node = context.store.graph.getNode(nodeId)!;
  const admission = buildNodeHit(context, node);
  // Who reads without texts must see exactly the same memories.
  expect(visibleClaims(context, node).length > 0).toBe(admission.allowed);
  return admission.allowed ? admission.tags : admission.rule;
}

const FACT = {
  name: "水",
  assetClass: "knowledge",
  kind: "claim",
  description: "100度沸腾",
} as const;
const OPINION = { name: "远程办公", assetClass: "cognition", kind: "opinion" } as const;
const MINE = { assertedBy: "user", stance: "endorsed" } as const;

test("a node comes with its claims, each with its own evidence and source", () => {
  const store = openTestStore();
  const first = remember(store, FACT, { source: { userTitle: "物理笔记" } });
  const { memoryId } = first;
  remember(store, { ...FACT, description: "高山上90度沸腾" }, { memoryId });
  const admission = buildNodeHit(reader(store), store.graph.getNode(memoryId)!);
  expect(admission).toMatchObject({
    allowed: true,
    tags: ["资料:作者指出"],
    visibleText: "水 100度沸腾 高山上90度沸腾",
    hit: {
      text: "水:100度沸腾:高山上90度沸腾",
      description: "100度沸腾\n高山上90度沸腾",
      memoryRevision: 2,
      claims: [{ sourceTitle: "物理笔记", evidenceIds: [first.evidenceId] }, {}],
      evidence: [{ quote: "100度沸腾", span: [0, 6], sourceDeleted: false }, {}],
    },
  });
});

test("a name is not repeated by a record that says nothing more", () => {
  const store = openTestStore();
  const named = { name: "张三", assetClass: "entity", kind: "person" } as const;
  const { memoryId } = remember(store, named);
  remember(store, { ...named, description: "在银行工作" }, { memoryId });
  const admission = buildNodeHit(reader(store), store.graph.getNode(memoryId)!);
  expect(admission).toMatchObject({ hit: { text: "张三:在银行工作" } });
});

test("each purpose admits its claims", () => {
  const store = openTestStore();
  const nodes = {
    author: remember(store, FACT),
    assistantFact: remember(store, { ...FACT, assertedBy: "assistant" }),
    assistantView: remember(store, { ...OPINION, assertedBy: "assistant" }),
    mine: remember(store, { ...OPINION, assertedBy: "user", stance: "endorsed" }),
    mineUnsure: remember(store, {
      ...OPINION,
      assertedBy: "user",
      stance: "endorsed",
      attributionBasis: "unknown",
    }),
    myFact: remember(store, { ...FACT, assertedBy: "user", stance: "endorsed" }),
    unproved: remember(store, FACT, { evidence: { matchStatus: "unmatched" } }),
  };
  const read = (purpose: RecallPurpose) =>
    Object.fromEntries(
      Object.entries(nodes).map(([name, { memoryId }]) => [
        name,
        outcome(reader(store, { purpose }), memoryId),
      ]),
    );
  expect(read("background")).toEqual({
    author: ["资料:作者指出"],
    assistantFact: ["助手整理"],
    assistantView: "candidate:assistant_unconfirmed",
    mine: [],
    mineUnsure: [],
    myFact: [],
    unproved: "candidate:no_evidence",
  });
  expect(read("source_lookup")).toMatchObject({
    assistantFact: ["助手生成"],
    assistantView: ["助手生成"],
    unproved: ["待核实"],
  });
  expect(read("user_view")).toMatchObject({
    author: "not_user_stance",
    assistantFact: "assistant_unconfirmed",
    mine: [],
    mineUnsure: "not_user_stance",
    myFact: "not_user_stance",
  });
});

test("hidden, forgotten, sensitive and ended memories are refused by their rule", () => {
  const store = openTestStore();
  const node = (patch: Parameters<typeof store.graph.patchNode>[1], validUntil?: string) => {
    const scope = { level: "task", ...(validUntil && { validUntil }) } as const;
    const { memoryId } = remember(store, { ...FACT, scope });
    store.graph.patchNode(memoryId, patch);
    return memoryId;
  };
  const now = "2026-03-01T08:00:00.000Z";
  const sensitive = node({ callPolicy: "soft_only" });
  const ended = node({}, "2026-02-27");
  for (const validUntil of ["2026", "2026-03", "2026-03-02", "2026-03-01T09:00:00Z"]) {
    expect(outcome(reader(store, { now }), node({}, validUntil))).toEqual(["资料:作者指出"]);
  }
  expect(outcome(reader(store), node({ visibility: "hidden" }))).toBe("hidden");
  expect(outcome(reader(store), node({ callPolicy: "restricted" }))).toBe("restricted");
  expect(outcome(reader(store), sensitive)).toBe("soft_only_off");
  expect(outcome(reader(store, { allowSoftOnly: true }), sensitive)[0]).toBe("敏感");
  expect(outcome(reader(store, { now }), ended)).toBe("expired");
  expect(outcome(reader(store, { now, purpose: "history" }), ended)[0]).toBe("已失效");
});

test("what a session deposited is withheld from it until it asks", () => {
  const store = openTestStore();
  const source = { originSessionId: "session_1" };
  const { memoryId, chunkId, sourceId } = remember(store, FACT, { source });
  const own = reader(store, { sessionId: "session_1" });
  const chunk = store.chunks.get(chunkId)!;
  expect(outcome(own, memoryId)).toBe("current_session");
  expect(buildChunkHit(own, chunk, null, "done")).toEqual({
    allowed: false,
    rule: "current_session",
  });
  const included = reader(store, { sessionId: "session_1", session: true });
  expect(outcome(included, memoryId)).toEqual(["资料:作者指出"]);
  expect(buildChunkHit(included, chunk, store.sources.get(sourceId), null)).toMatchObject({
    tags: ["原始资料,未整理"],
  });

  remember(store, { ...FACT, description: "别处也这么说" }, { memoryId });
  const mixed = buildNodeHit(own, store.graph.getNode(memoryId)!);
  expect(mixed).toMatchObject({ allowed: true, hit: { description: "别处也这么说" } });
});

test("text behind a withheld memory is withheld too, from outside tools at the first quote", () => {
  const store = openTestStore();
  const shared = remember(store, FACT);
  const { memoryId, chunkId } = shared;
  const free = remember(store, { ...FACT, description: "别处也这么说" });
  const secret = remember(store, OPINION, { evidence: { chunkId } });
  store.graph.patchNode(secret.memoryId, { callPolicy: "soft_only" });
  const { contribId } = shared;
  const [quote] = store.evidence.listByContrib(free.contribId);
  store.evidence.insertMany([{ ...quote!, evidenceId: "ev_2", contribId, memoryId }]);

  const chunk = store.chunks.get(chunkId)!;
  const chunkFor = (fields: Reader) => buildChunkHit(reader(store, fields), chunk, null, "done");
  expect(chunkFor({})).toEqual({ allowed: false, rule: "restricted_span" });
  expect(chunkFor({ allowSoftOnly: true }).allowed).toBe(true);
  expect(outcome(reader(store), memoryId)).toEqual(["资料:作者指出"]);
  expect(outcome(reader(store, { external: true }), memoryId)).toBe("restricted_span");
  store.evidence.setStatus(["ev_2"], "retired");
  expect(outcome(reader(store), memoryId)).toBe("restricted_span");
});

test("what stands beside a forgotten sentence is still told, though the passage is not", () => {
  const store = openTestStore();
  const content =
    "Quarrelled with Tom today. I'll open a café next year. Mum's birthday is 8 June.";
  const told = (quote: string) => remember(store, { ...FACT, name: quote }, { content, quote });
  const quarrel = told("Quarrelled with Tom today");
  const { chunkId, sourceId } = quarrel;
  const place = (quote: string) => {
    const start = content.indexOf(quote);
    const span: [number, number] = [start, start + quote.length];
    return { chunkId, sourceId, span, quote };
  };
  const beside = (quote: string) =>
    remember(store, { ...FACT, name: quote }, { quote, evidence: place(quote) });
  const cafe = beside("I'll open a café next year").memoryId;
  const tom = beside("with Tom").memoryId;
  const alsoQuotesTom = ({ memoryId, contribId }: ReturnType<typeof beside>) => {
    store.evidence.insertMany([sampleEvidence({ memoryId, contribId, ...place("with Tom") })]);
    return memoryId;
  };
  const party = alsoQuotesTom(beside("Mum's birthday is 8 June"));
  const landlord = alsoQuotesTom(remember(store, { ...FACT, description: "Tom is the landlord" }));
  for (const callPolicy of ["restricted", "soft_only"] as const) {
    store.graph.patchNode(quarrel.memoryId, { callPolicy });
    expect(outcome(reader(store), cafe)).toEqual(["资料:作者指出"]);
    expect(outcome(reader(store), tom)).toBe("restricted_span");
    expect(outcome(reader(store), party)).toBe("restricted_span");
    expect(outcome(reader(store, { external: true }), cafe)).toBe("restricted_span");
    const told = [cafe, landlord].map((id) =>
      buildNodeHit(reader(store), store.graph.getNode(id)!),
    );
    expect(told).toMatchObject([
      { hit: { evidence: [{ quote: "I'll open a café next year" }] } },
      { hit: { evidence: [{ quote: "Tom is the landlord" }] } },
    ]);
    const passage = buildChunkHit(reader(store), store.chunks.get(chunkId)!, null, "done");
    expect(passage).toEqual({ allowed: false, rule: "restricted_span" });
  }
});

test("whoever a forgotten sentence names is forgotten with it, the user's own appointments in it aren't", () => {
  const store = openTestStore();
  const content =
    "I lent Tobias my wheel, he brings it back in May, and I see the dentist. Anna has an exam.";
  const told = (quote: string, says: object, evidence = {}) => {
    const event = { title: quote, eventType: "event", subjectKind: "self", ...says } as const;
    return remember(store, event, { memoryKind: "event", content, quote, evidence });
  };
  const wheel = told("I lent Tobias my wheel", {});
  const beside = (quote: string, says: object) => {
    const span: [number, number] = [content.indexOf(quote), content.indexOf(quote) + quote.length];
    return told(quote, says, { chunkId: wheel.chunkId, span }).memoryId;
  };
  const ids = [
    beside("he brings it back in May", { ownerId: "node_tobias" }),
    beside("I see the dentist", {}),
    beside("Anna has an exam", { subjectKind: "entity", subjectId: "node_anna" }),
  ];
  const he = remember(
    store,
    { name: "He", assetClass: "entity", kind: "person" },
    {
      evidence: { chunkId: wheel.chunkId, span: [24, 26] },
    },
  );
  expect(outcome(reader(store), he.memoryId)).toEqual(["资料:作者指出"]);
  store.memory.patchEvent(wheel.memoryId, { callPolicy: "restricted" });
  expect(outcome(reader(store), he.memoryId)).toBe("restricted_span");
  const isTold = ids.map((id) => buildEventHit(reader(store), store.memory.get(id)!).allowed);
  expect(isTold).toEqual([false, true, true]);
});

test("the answer to a forgotten message is withheld too, and nothing else that is said in the chat", () => {
  const store = openTestStore();
  const { sourceId } = sampleSource();
  const say = (speakerRole: "user" | "assistant", content: string, quote = content) => {
    const sample = { source: { sourceId }, content, quote, evidence: { speakerRole } };
    const told = remember(store, { ...FACT, name: quote }, sample);
    store.chunks.insertMany([{ ...store.chunks.get(told.chunkId)!, speakerRole }]);
    return told;
  };
  const message = "Jonas has my jacket. Dinner is at seven.";
  const jacket = say("user", message, "Jonas has my jacket");
  const answers = [
    say("assistant", "Saved: Jonas has your jacket."),
    say("assistant", "And more."),
  ];
  const others = [say("user", "Which tea?"), say("assistant", "Green.")];
  // What else the message tells is told, also where the answer repeats it.
  const quotes = [jacket, answers[0]!].map(({ chunkId }, at) => {
    const speakerRole = (["user", "assistant"] as const)[at]!;
    return { chunkId, speakerRole, span: [21, 39] as [number, number] };
  });
  const dinner = remember(store, FACT, { quote: "Dinner is at seven", evidence: quotes[0]! });
  store.evidence.insertMany([sampleEvidence({ ...dinner, evidenceId: "ev_2", ...quotes[1]! })]);

  store.graph.patchNode(jacket.memoryId, { callPolicy: "restricted" });
  const isShown = ({ chunkId }: typeof jacket) =>
    buildChunkHit(reader(store), store.chunks.get(chunkId)!, null, "done").allowed;
  expect([...answers, ...others].map(isShown)).toEqual([false, false, true, true]);
  const outcomes = [...answers, ...others, dinner].map((said) =>
    outcome(reader(store), said.memoryId),
  );
  const withheld = "restricted_span";
  const told = ["资料:作者指出"];
  expect(outcomes).toEqual([withheld, withheld, told, told, told]);
  expect(buildNodeHit(reader(store), store.graph.getNode(dinner.memoryId)!)).toMatchObject({
    hit: { evidence: [{ evidenceId: dinner.evidenceId }] },
  });

  // Its title may tell it, and in a chat that was held here anything that was said later.
  for (const later of others) {
    for (const anchor of [{ turnId: later.chunkId }, { unit: "header" }]) {
      const chunk = store.chunks.get(later.chunkId)!;
      store.chunks.insertMany([{ ...chunk, anchor: { key: chunk.anchor.key, ...anchor } }]);
      expect(isShown(later)).toBe(false);
      expect(outcome(reader(store), later.memoryId)).toEqual(told);
    }
  }
});

test.each([
  ["the message in which an agent was told to forget it", { turnId: "m1" }],
  ["an answer that cited it, in whatever chat", { turnId: "m2", cites: ["ev_jacket"] }],
])("what is forgotten is withheld in %s, too", (_, place) => {
  const store = openTestStore();
  const jacket = remember(store, FACT, { evidence: { evidenceId: "ev_jacket" } });
  const { chunkId, memoryId } = remember(store, { ...FACT, name: "Jonas has the jacket" });
  const chunk = store.chunks.get(chunkId)!;
  store.chunks.insertMany([{ ...chunk, anchor: { key: chunk.anchor.key, ...place } }]);
  store.privacy.addOperationSnapshot({
    operation: "restrict",
    status: "applied",
    actor: "model",
    requestText: "",
    targets: [jacket.memoryId],
    fields: ["callPolicy"],
    beforeState: {},
    afterState: {},
    threadId: "chat",
    messageId: "m1",
    createdAt: "2026-03-01T08:00:00.000Z",
  });
  const outcomes = () => [
    outcome(reader(store), memoryId),
    buildChunkHit(reader(store), store.chunks.get(chunkId)!, null, "done").allowed,
  ];
  expect(outcomes()).toEqual([["资料:作者指出"], true]);
  store.graph.patchNode(jacket.memoryId, { callPolicy: "restricted" });
  expect(outcomes()).toEqual(["restricted_span", false]);
});

test("what has nothing to do with a withheld sentence is told, though it stands in the same chat or on the same page", () => {
  const store = openTestStore();
  const { sourceId } = sampleSource();
  const say = (speakerRole: "user" | "assistant", content: string, quote = content, more = {}) => {
    const sample = { source: { sourceId }, content, quote, evidence: { speakerRole } };
    const told = remember(store, { ...FACT, name: quote, ...more }, sample);
    const anchor = { key: told.chunkId, turnId: told.chunkId };
    store.chunks.insertMany([{ ...store.chunks.get(told.chunkId)!, speakerRole, anchor }]);
    return told;
  };
  const placeOf = (chunkId: string, quote: string) => {
    const start = store.chunks.get(chunkId)!.content.indexOf(quote);
    return { chunkId, span: [start, start + quote.length] as [number, number] };
  };
  const isTold = ({ chunkId, memoryId }: ReturnType<typeof say>, fields: Reader = {}) => [
    Array.isArray(outcome(reader(store, fields), memoryId)),
    buildChunkHit(reader(store, fields), store.chunks.get(chunkId)!, null, "done").allowed,
  ];

  // A pasted key is in nothing but the texts that repeat it.
  const key = say("user", "Why does it fail with sk-abcdefghijklmnop?");
  const [answer, echo] = ["Lumen needs tokio 1.40.", "Use sk-abcdefghijklmnop."].map((text) =>
    say("assistant", text),
  );
  store.graph.patchNode(key.memoryId, { callPolicy: "soft_only" });
  expect([key, answer!, echo!].map((said) => isTold(said))).toEqual([
    [false, false],
    [true, true],
    [false, false],
  ]);

  // The assistant comes back to it where an outside tool may not read.
  const trip = say("user", "I fly to Oslo.");
  say("user", "I have asthma.", undefined, { sensitiveCategories: ["health"] });
  const advice = say("assistant", "Take your spray to Oslo.");
  const again = { ...trip, evidenceId: "ev_again", speakerRole: "assistant" } as const;
  store.evidence.insertMany([sampleEvidence({ ...again, ...placeOf(advice.chunkId, "to Oslo") })]);
  expect([trip, advice].map((said) => isTold(said, { external: true }))).toEqual([
    [true, true],
    [false, false],
  ]);

  const dentist = say("user", "I see the dentist at nine.");
  const correction = "The dentist is at ten.";
  const page = say("user", `${correction} Anna knows him. Anna is in Rome.`, "is in Rome");
  const anna = remember(
    store,
    { name: "Anna", assetClass: "entity", kind: "person" },
    { evidence: placeOf(page.chunkId, "Anna knows") },
  );
  const elsewhere = { ...anna, evidenceId: "ev_anna", ...placeOf(page.chunkId, "Anna is") };
  store.evidence.insertMany([sampleEvidence(elsewhere)]);
  const him = remember(store, FACT, { evidence: placeOf(page.chunkId, "him") });
  store.privacy.addOperationSnapshot({
    operation: "correct",
    status: "applied",
    actor: "model",
    requestText: correction,
    targets: [dentist.memoryId],
    fields: [],
    beforeState: {},
    afterState: {},
    threadId: "chat",
    messageId: page.chunkId,
    createdAt: "2026-03-01T08:00:00.000Z",
  });
  for (const { memoryId } of [dentist, him]) {
    store.graph.patchNode(memoryId, { callPolicy: "restricted" });
  }
  expect([dentist, page, anna].map((said) => isTold(said)[0])).toEqual([false, true, true]);
});

test("an outside tool gets nothing sensitive, whatever marks it", () => {
  const store = openTestStore();
  const key = "sk-abcdefghijklmnop";
  const outside = reader(store, { external: true });
  const cases = {
    category: remember(store, { ...FACT, sensitiveCategories: ["health"] }),
    name: remember(store, { ...FACT, name: key }),
    quote: remember(store, FACT, { quote: `key ${key}` }),
    record: remember(store, FACT, { source: { sensitiveFlags: ["health"] } }),
    title: remember(store, FACT, { source: { userTitle: key } }),
  };
  const outcomes = Object.values(cases).map(({ memoryId }) => outcome(outside, memoryId));
  expect(outcomes).toEqual([
    "soft_only_off",
    "soft_only_off",
    "restricted_span",
    "restricted_span",
    "restricted_span",
  ]);
  const event = remember(
    store,
    { title: "体检", eventType: "event", sensitiveCategories: ["health"] },
    { memoryKind: "event" },
  );
  const record = store.memory.get(event.memoryId)!;
  expect(buildEventHit(outside, record)).toEqual({ allowed: false, rule: "soft_only_off" });
  expect(buildEventHit(reader(store), record)).toMatchObject({ hit: { title: "体检" } });
});

test("a topic is readable while everything that it was derived from is", () => {
  const store = openTestStore();
  const member = remember(store, { ...OPINION, assertedBy: "user", stance: "opposed" });
  const other = remember(store, { ...FACT, description: "与我无关" });
  const nodeIds = [member.memoryId, other.memoryId];
  const inputRefs = { nodeIds, contribIds: [member.contribId], evidenceIds: [member.evidenceId] };
  const graphGrowth = {
    kind: "hierarchy",
    operationId: "op",
    rulesVersion: "graph-growth-v1",
    createdAt: "2026-03-01T08:00:00.000Z",
    inputRefs,
  };
  const topic = remember(
    store,
    { name: "工作", assetClass: "nav", kind: "mid", attributes: { graphGrowth } },
    { contribution: { origin: "system" }, evidence: { kind: "inference" } },
  );
  const topicId = topic.memoryId;
  const opinions = reader(store, { purpose: "user_view" });
  expect(outcome(reader(store), topicId)).toEqual(["资料:作者指出"]);
  expect(outcome(opinions, topicId)).toBe("no_self_opinion_members");

  const memberRefs = nodeIds.map((id) => ({ kind: "node", id }));
  store.settings.set(`graph-growth:topic:${topicId}`, { memberRefs });
  expect(buildNodeHit(opinions, store.graph.getNode(topicId)!)).toMatchObject({
    tags: ["主题:仅本人态3成员"],
    hit: { text: "工作:【远程办公】远程办公", assertedBy: "unknown", stance: "quoted" },
  });

  store.graph.patchNode(other.memoryId, { callPolicy: "restricted" });
  expect(outcome(reader(store), topicId)).toBe("derivation_unreadable");
  inputRefs.nodeIds = [topicId];
  const assertion = { evidenceIds: [], attributes: { graphGrowth } };
  store.contributions.updateAssertion(topic.contribId, assertion, "2026-03-01T08:00:00.000Z");
  expect(outcome(reader(store), topicId)).toBe("derivation_unreadable");
});

test("a corrected view is the user's view, and the wrong wording no longer speaks for it", () => {
  const store = openTestStore();
  const likes = { ...OPINION, ...MINE, name: "茶", description: "喜欢绿茶" };
  const { memoryId } = remember(store, likes);
  const patch = { description: "喜欢红茶" };
  const correct = (nodeId: string) =>
    remember(
      store,
      { ...patch, fields: ["description"], assertedBy: undefined, attributionBasis: undefined },
      { memoryId: nodeId, contribution: { origin: "user" }, evidence: { kind: "ui_action" } },
    );
  correct(memoryId);
  const node = store.graph.getNode(memoryId)!;
  expect(node).toMatchObject({ ...patch, assertedBy: "user", stance: "endorsed" });
  expect(buildNodeHit(reader(store, { purpose: "user_view" }), node)).toMatchObject({
    hit: { ...patch, text: "茶:喜欢红茶", assertedBy: "user", stance: "endorsed" },
  });
  const assistants = remember(store, { ...likes, assertedBy: "assistant", stance: "quoted" });
  correct(assistants.memoryId);
  expect(outcome(reader(store), assistants.memoryId)).toEqual(["资料"]);
});

test("an opinion inferred from behaviour is shown only with what it was inferred from", () => {
  const store = openTestStore();
  const adopted = remember(store, { ...OPINION, assertedBy: "other_person" });
  const inputRefs = {
    nodeIds: [adopted.memoryId],
    evidenceIds: [adopted.evidenceId],
    signalIds: ["1", "2", "3"],
  };
  const behavior = {
    rulesVersion: "cognition-behavior-proposal-v1",
    calibrated: false,
    operationId: "op",
    inputRefs,
    signals: [{ userQuote: "I see a cardiologist, and drink tea." }],
  };
  const says = {
    ...OPINION,
    assertedBy: "user",
    stance: "endorsed",
    attributionBasis: "behavior_inferred",
    attributes: { behavior },
  } as const;
  const inferred = remember(store, says, {
    contribution: { origin: "system" },
    evidence: { kind: "inference" },
  });
  expect(outcome(reader(store), inferred.memoryId)).toEqual([]);
  const outside = buildNodeHit(
    reader(store, { external: true }),
    store.graph.getNode(inferred.memoryId)!,
  );
  expect(outside.allowed).toBe(true);
  expect(JSON.stringify(outside)).not.toContain("cardiologist");
  store.evidence.setStatus([adopted.evidenceId], "retired");
  expect(outcome(reader(store), inferred.memoryId)).toBe("behavior_input_unreadable");

  store.contributions.insert(
    sampleContribution({
      memoryId: adopted.memoryId,
      origin: "system",
      assertion: { evidenceIds: [], ...says },
    }),
  );
  expect(outcome(reader(store), adopted.memoryId)).toBe("behavior_cycle");
});
