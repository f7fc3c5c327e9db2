// Short ways to write down what a good model answers for a record.
import type { z } from "zod";
import type {
  AssetChangeStrict,
  DictionaryDraft,
  EdgeChange,
  MemoryEventChange,
} from "#model-results";

export type Asset = z.input<typeof AssetChangeStrict>;
export type Relation = z.input<typeof EdgeChange>;
export type Event = z.input<typeof MemoryEventChange>;
export type Word = z.input<typeof DictionaryDraft>;

type AssetWriter = (
  id: string,
  name: string,
  description: string,
  quote: string,
  more?: Partial<Asset>,
) => Asset;

function writerOf(base: Pick<Asset, "assetClass" | "kind"> & Partial<Asset>): AssetWriter {
  return (id, name, description, quote, more) => ({
    id,
    name,
    description,
    evidenceLevel: "direct",
    evidence: [{ quote }],
    ...base,
    ...more,
  });
}

const OPINION = { knowledge: 0.05, opinion: 0.9, memory: 0.05 };

export const person = writerOf({ assetClass: "entity", kind: "person" });
export const org = writerOf({ assetClass: "entity", kind: "org" });
export const project = writerOf({ assetClass: "entity", kind: "project" });
export const thing = writerOf({ assetClass: "entity", kind: "concept" });

export const fact = writerOf({
  assetClass: "knowledge",
  kind: "claim",
  classification: {
    content: { knowledge: 0.9, opinion: 0.05, memory: 0.05 },
    attribution: { self: 0.1, other: 0.8, unknown: 0.1 },
  },
});

export const ownView = writerOf({
  assetClass: "cognition",
  kind: "opinion",
  assertedBy: "user",
  attributionBasis: "explicit",
  stance: "endorsed",
  classification: { content: OPINION, attribution: { self: 0.95, other: 0.02, unknown: 0.03 } },
});

/** The author's, unless `heldBy` names somebody. */
export const othersView = writerOf({
  assetClass: "cognition",
  kind: "opinion",
  attributionBasis: "explicit",
  classification: { content: OPINION, attribution: { self: 0.02, other: 0.95, unknown: 0.03 } },
});

export const nobodysView = writerOf({
  assetClass: "cognition",
  kind: "opinion",
  assertedBy: "unknown",
  attributionBasis: "unknown",
  // A document's clear opinions are its author's; only a doubtful one stays nobody's.
  classification: {
    content: { knowledge: 0.3, opinion: 0.65, memory: 0.05 },
    attribution: { self: 0.3, other: 0.3, unknown: 0.4 },
  },
});

export function heldBy(assertedRef: string, assertedName: string): Partial<Asset> {
  return { assertedBy: "other_person", assertedRef, assertedName };
}

export function relation(
  from: string,
  kind: Relation["relation"],
  to: string,
  quote: string,
): Relation {
  return { from, relation: kind, to, evidenceLevel: "direct", evidence: [{ quote }] };
}

/** The user's own, unless `more` names another subject. `when`: a day, a month, a year, or null. */
export function event(
  when: string | null,
  title: string,
  quote: string,
  more?: Partial<Event>,
): Event {
  const timePrecision = when?.length === 4 ? "year" : when?.length === 7 ? "month" : "day";
  return {
    eventType: "event",
    subjectKind: "self",
    title,
    evidence: [{ quote }],
    ...(when && { occurredAt: when, timePrecision, timeStatus: "bound" }),
    ...more,
  };
}

export function happenedTo(subjectRef: string): Partial<Event> {
  return { subjectKind: "entity", subjectRef };
}

/** A name whose bearer the model isn't sure of; the first guess is the likeliest. */
export function nickname(
  term: string,
  referentKind: Word["referentKind"],
  exampleSpan: string,
  ...candidates: { label: string; targetRef?: string; reason: string }[]
): Word {
  const targetRef = candidates[0]?.targetRef;
  return { term, entryType: "alias", referentKind, exampleSpan, targetRef, candidates };
}
