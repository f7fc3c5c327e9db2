/*
 * Runs project over small handmade histories and checks the view that comes out of them. Each
 * history is a list of contributions with one piece of evidence apiece, built by projected from
 * short descriptions that state only what matters to the case. The first table covers when a
 * memory may be used. The later tests cover whose value wins in a field, what outdates a claim,
 * and how corrections of a holder take effect.
 */
import { afterEach, expect, test } from "vitest";
import { reloadConfig } from "#configuration";
import type { Assertion, ContributionRecord, EvidenceRecord } from "#store";
import { sampleContribution, sampleEvidence } from "#test/samples/records";
import { project, type Projection } from "../index.ts";

// One test below changes the settings, and assistantRecallable reads them at each call, so they
// are loaded afresh before the next test.
afterEach(() => reloadConfig());

/**
 * The contribId is required because it is what ties the evidence to its contribution.
 */
type Said = Partial<ContributionRecord> & {
  contribId: string;
  says?: Partial<Assertion>;
  /** Its only evidence; a quote that was found unless it says otherwise. */
  by?: Partial<EvidenceRecord>;
};

/** Contributions in the order given, each with one piece of evidence. */
function projected(said: Said[], existing: Parameters<typeof project>[0]["existing"] = null) {
  // What is in says goes into the assertion; the other keys are passed on as fields of the
  // contribution itself.
  const contributions = said.map(({ says, ...fields }) =>
    sampleContribution({ assertion: { evidenceIds: [], ...says }, ...fields }),
  );
  const evidence = said.map(({ contribId, by }) => sampleEvidence({ contribId, ...by }));
  return project({ contributions, evidence, existing });
}

/**
 * A ui_action supports a contribution only when its origin is the user, so the two go together
 * here.
 */
const user = { origin: "user", by: { kind: "ui_action" } } as const;
/**
 * Inference evidence counts only beside a complete audit in the attributes, which a case must add
 * through says.
 */
const system = { origin: "system", by: { kind: "inference" } } as const;
const unmatched = { by: { matchStatus: "unmatched" } } as const;

/**
 * Just enough to pass the audit: 0.7 is the lowest confidence that the schema takes. The nodes
 * stand in the reverse order of the link on purpose, as only their presence is checked. The
 * changes replace single entries of the audit, to break one rule at a time.
 */
const discovery = (changes: object = {}): Partial<Assertion> => ({
  relation: "related_to",
  fromNodeId: "a",
  toNodeId: "b",
  attributes: {
    graphDiscovery: {
      rulesVersion: "graph-discovery-v9.11",
      discoveryId: "d",
      sessionId: "s",
      runId: "r",
      messageId: "m",
      answerQuote: "q",
      confidence: 0.7,
      inputRefs: { nodeIds: ["b", "a"] },
      fromEvidenceIds: ["ev_1"],
      toEvidenceIds: ["ev_2"],
      ...changes,
    },
  },
});

/**
 * The number of signals is what the cases vary, since the schema asks for at least three. The
 * attributionBasis is needed too; the audit alone isn't enough.
 */
const behavior = (signals: string[]): Partial<Assertion> => ({
  attributionBasis: "behavior_inferred",
  attributes: {
    behavior: {
      rulesVersion: "cognition-behavior-proposal-v1",
      calibrated: false,
      operationId: "behavior_1",
      inputRefs: { nodeIds: ["n"], evidenceIds: ["ev"], signalIds: signals },
    },
  },
});

/**
 * The class decides the outcome: assistantRecallable lets knowledge through under the "recallable"
 * setting, but cognition under no setting.
 */
const assistant = (assetClass: "knowledge" | "cognition") =>
  ({ assertedBy: "assistant", assetClass }) as const;

// Each row has a label, the contributions and the expected reason, where null means that the
// memory may be used. Several rows sit right at a limit: confidence 0.69 fails where 0.7 passes,
// and two signals fail where three pass. The nodes "a" and "a" fail because the link's other end,
// "b", isn't among them.
test.each<[string, Said[], Projection["candidateReason"]]>([
  ["a quote that was found", [{ contribId: "c" }], null],
  ["a quote that was not", [{ contribId: "c", ...unmatched }], "no_evidence"],
  ["retired evidence", [{ contribId: "c", by: { status: "retired" } }], "no_evidence"],
  ["nothing that still holds", [{ contribId: "c", status: "retracted" }], "run_failed"],
  ["the user's own action", [{ contribId: "c", ...user }], null],
  ["an action that is not the user's", [{ contribId: "c", by: user.by }], "no_evidence"],
  ["an inference without audit", [{ contribId: "c", ...system }], "no_evidence"],
  ["a discovery", [{ contribId: "c", ...system, says: discovery() }], null],
  [
    "a doubtful discovery",
    [{ contribId: "c", ...system, says: discovery({ confidence: 0.69 }) }],
    "no_evidence",
  ],
  [
    "a discovery between other nodes",
    [{ contribId: "c", ...system, says: discovery({ inputRefs: { nodeIds: ["a", "a"] } }) }],
    "no_evidence",
  ],
  [
    "what the user did three times",
    [{ contribId: "c", ...system, says: behavior(["1", "2", "3"]) }],
    null,
  ],
  [
    "what the user did twice",
    [{ contribId: "c", ...system, says: behavior(["1", "2"]) }],
    "no_evidence",
  ],
  ["knowledge of the assistant's", [{ contribId: "c", says: assistant("knowledge") }], null],
  [
    "an opinion of the assistant's",
    [{ contribId: "c", says: assistant("cognition") }],
    "assistant_unconfirmed",
  ],
  [
    "an opinion of the assistant's that the user took up",
    [
      { contribId: "a", says: assistant("cognition") },
      { contribId: "c", ...user },
    ],
    null,
  ],
  [
    "an entity that may be another",
    [{ contribId: "c", says: { attributes: { identityAmbiguous: true } } }],
    "ambiguous_identity",
  ],
  [
    "only a change of class by the user",
    [{ contribId: "c", ...user, says: { attributes: { metadataOnly: true } } }],
    "no_evidence",
  ],
])("a memory that rests on %s", (_, said, candidateReason) => {
  // Without a stored status that ends the memory, the lifecycle follows from the reason alone.
  const lifecycleStatus = candidateReason ? "candidate" : "active";
  expect(projected(said)).toMatchObject({ lifecycleStatus, candidateReason });
});

// The same contribution is active in the table above; only the setting differs.
test("knowledge of the assistant's waits for the user where the settings ask for it", () => {
  reloadConfig({ KESTRILON_ASSISTANT_KNOWLEDGE: "candidate" });
  const { candidateReason } = projected([{ contribId: "c", says: assistant("knowledge") }]);
  expect(candidateReason).toBe("assistant_unconfirmed");
});

test("what ended a memory outlasts its contributions", () => {
  // The contribution has a matched quote and would make the memory active, so "superseded" can
  // only come from the stored row. The reason stays null, because an ended memory isn't waiting
  // for anything.
  const existing = {
    lifecycleStatus: "superseded",
    verificationStatus: "disputed",
    userLockedFields: ["name"],
  } as const;
  expect(
    projected([{ contribId: "c" }], { ...existing, userLockedFields: ["name"] }),
  ).toMatchObject({
    ...existing,
    candidateReason: null,
  });
});

test("the user's word comes first, then the window that read the text first", () => {
  const extracted: Said[] = [
    { contribId: "a", windowIdx: 2, says: { name: "window 2", domain: "d2", aliases: ["x", "y"] } },
    {
      contribId: "b",
      windowIdx: 1,
      says: { name: "window 1", anchorId: null, aliases: ["z", "x"] },
    },
  ];
  // Window 1 goes first although its id, "b", sorts after "a". It gives no domain, so that comes
  // from window 2, and the alias "x" that both have is listed once, where it first appeared.
  const { fields } = projected(extracted);
  expect(fields).toMatchObject({ name: "window 1", domain: "d2", aliases: ["z", "x", "y"] });

  const corrected: Said[] = [
    { contribId: "u1", ...user, createdAt: "2027", says: { name: "first", fields: ["name"] } },
    { contribId: "u2", ...user, createdAt: "2028", says: { domain: "second", fields: ["domain"] } },
  ];
  // Given newest first, to show that precedence comes from createdAt and not from the place in the
  // input. The representative is "u2", which has no name; the lock on that field finds the one
  // that "u1" set.
  const after = projected([...corrected.toReversed(), ...extracted]);
  expect(after.fields).toMatchObject({ name: "first", domain: "second" });
  expect(after.userLockedFields).toEqual(["name", "domain"]);
});

test("different descriptions stand side by side, the representative's first", () => {
  const { fields, indexText } = projected([
    { contribId: "a", says: { name: "N", description: "A" } },
    { contribId: "b", says: { description: " A\n" } },
    { contribId: "c", ...user, says: { description: "B" } },
  ]);
  // The user's "c" is the representative, so "B" leads. " A\n" equals "A" once trimmed and isn't
  // repeated.
  expect(fields.description).toBe("B\nA");
  expect(indexText).toContain("N A");
});

test("words that the user has set stand alone, and a view that has ended speaks for nothing", () => {
  const lives: Said = {
    contribId: "a",
    says: { name: "Mila", description: "Mila lives in Paris" },
  };
  const moved = { description: "Mila lives in Rome", fields: ["description"] };
  // Listing the description in fields is what makes these words replace the others; in the test
  // before, the user's description lacked it and was joined.
  const corrected = projected([lives, { contribId: "b", createdAt: "2028", ...user, says: moved }]);
  expect(corrected.fields.description).toBe("Mila lives in Rome");
  // The replaced claim remains in the list, but holds only until the moment of the correction.
  expect(corrected.claims).toMatchObject([{ validTo: "2028" }, { validTo: null }]);

  const view = { assetClass: "cognition", kind: "opinion", assertedBy: "user" } as const;
  // The validTo ends the first view, which therefore ranks behind the second despite its smaller
  // id, and its words are left out of the description.
  const changed = projected([
    {
      contribId: "a",
      says: { ...view, stance: "endorsed", description: "I'll outsource it", validTo: "2027" },
    },
    { contribId: "b", says: { ...view, stance: "opposed", description: "No, I won't" } },
  ]);
  expect(changed.fields).toMatchObject({ stance: "opposed", description: "No, I won't" });
});

// The last column tells whether "c", read after the correction, is outdated by it all the same.
test.each<[string, Partial<ContributionRecord>, boolean]>([
  ["the same passage, read again", {}, true],
  ["a new version of the record", { contentVersion: 2, coverage: { anchors: ["turn:2"] } }, true],
  ["what a conversation adds to it", { coverage: { anchors: ["turn:2"] } }, false],
  ["another record", { sourceId: "source_2" }, false],
])("a correction replaces what was read before it: %s", (_, later, isOutdated) => {
  const chat = { sourceId: "source_1", contentVersion: 1, coverage: { anchors: ["turn:1"] } };
  const { claims } = projected([
    { contribId: "a", ...chat, says: { description: "Anna is my elder sister" } },
    {
      contribId: "b",
      createdAt: "2028",
      ...user,
      says: { description: "My younger sister", fields: ["description"] },
    },
    { contribId: "c", createdAt: "2029", ...chat, ...later, says: { description: "In Berlin" } },
  ]);
  // The claim "a" was there before the correction and is outdated in each case; the user's own "b"
  // never is.
  expect(claims.map((claim) => claim.isOutdated)).toEqual([true, false, isOutdated]);
});

test("a fact that was an event before isn't given up when that is over", () => {
  const says = { assetClass: "knowledge", kind: "claim", validTo: "2023" } as const;
  // Only an event or a view that was given up passes its validTo on to the claim, so "2023"
  // doesn't show here.
  const { claims } = projected([{ contribId: "a", says }]);
  expect(claims).toMatchObject([{ validTo: null, isOutdated: false }]);
});

test("the user can still correct the words of a view that has ended", () => {
  const view = { assetClass: "cognition", kind: "opinion", assertedBy: "user" } as const;
  const given = { ...view, description: "I like green tee", fields: ["description"] };
  // Both come from the user, so the ended view isn't moved to the back. The representative is "b",
  // which still holds; it has no validTo, and the field falls back to the "2027" of "a".
  const { fields, claims } = projected([
    { contribId: "a", ...user, says: { ...given, validTo: "2027" } },
    {
      contribId: "b",
      createdAt: "2028",
      ...user,
      says: { description: "I like green tea", fields: ["description"] },
    },
  ]);
  expect(fields).toMatchObject({ description: "I like green tea", validTo: "2027" });
  expect(claims.map(({ isOutdated }) => isOutdated)).toEqual([true, false]);
});

// A blank description counts as none, and with no body either, the name is next in line.
test("a claim with an empty description reads as its name", () => {
  const { claims } = projected([{ contribId: "a", says: { name: "N", description: " " } }]);
  expect(claims[0]!.description).toBe("N");
});

// The first contribution has neither a found quote nor an audit, so the audited inference "b"
// becomes the representative. Otherwise the weight would be 0.1.
test("an inference of the topic graph speaks for a memory whose text was not found", () => {
  const { fields, lifecycleStatus } = projected([
    { contribId: "a", ...unmatched, says: { ...discovery(), weight: 0.1, attributes: {} } },
    { contribId: "b", ...system, says: { ...discovery(), weight: 0.9 } },
  ]);
  expect({ lifecycleStatus, weight: fields.weight }).toEqual({
    lifecycleStatus: "active",
    weight: 0.9,
  });
});

/**
 * Each correction built here is about the contribution "a".
 */
const correction = (contribId: string, createdAt: string, assertedBy: string): Said => ({
  contribId,
  createdAt,
  ...user,
  says: { attributes: { attributionCorrection: { contribId: "a", assertedBy } } },
});

test("the user's latest correction decides whose opinion it is, and makes no claim of its own", () => {
  // The later correction is listed first, so the result shows that age decides and not input
  // order.
  const { claims, derivedFromContribs, fields } = projected([
    {
      contribId: "a",
      says: { assetClass: "knowledge", kind: "opinion", assertedBy: "author", stance: "quoted" },
    },
    correction("late", "2028", "user"),
    correction("early", "2027", "other_person"),
  ]);
  expect(claims).toMatchObject([
    {
      contribId: "a",
      assetClass: "cognition",
      assertedBy: "user",
      stance: "undecided",
      attributionBasis: "user_confirmed",
      attributionAudit: { contribId: "a", assertedBy: "user" },
    },
  ]);
  expect(fields.assertedBy).toBe("user");
  // Corrections make no claim, yet the view was derived from them too, so their ids are kept, in
  // input order.
  expect(derivedFromContribs).toEqual(["a", "late", "early"]);
});
