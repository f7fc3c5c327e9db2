import { callPolicyForText, quoteLocator, resolveEvidenceLevel, type ChunkText } from "#memory";
import {
  consolidateAssetResult,
  type AssetChange,
  type AssetResult,
  type EdgeChange,
  type EvidenceQuote,
  type MemoryEventChange,
} from "#model-results";
import type { CallPolicy, EvidenceLevel } from "#vocabulary";
import { normalizeEventTime, normalizeOtherTimes } from "./event-time.ts";
import type {
  StagedAsset,
  StagedEdge,
  StagedEvent,
  StagedQuote,
  StagedWindow,
} from "./staged-window.ts";

type Locate = ReturnType<typeof quoteLocator>;

/**
 * Checks a model's answer for one window against the window's own chunks, given in reading order. The
 * same answer always gives the same result. Event times are understood from the reference date.
 */
export function stageWindow(
  result: AssetResult,
  chunks: readonly ChunkText[],
  generation: number,
  options: { referenceDate?: string | null; yearTexts?: readonly string[] } = {},
): StagedWindow {
  const answer = consolidateAssetResult(result);
  const locate = quoteLocator(chunks);
  const referenceDate = options.referenceDate ?? null;
  const timed = (event: MemoryEventChange) =>
    normalizeOtherTimes(normalizeEventTime(event, referenceDate, options.yearTexts), referenceDate);
  const entities = answer.assets
    .filter(({ assetClass }) => assetClass === "entity")
    .map(({ name }) => name.trim());
  return {
    generation,
    summary: answer.summary,
    tags: answer.tags.filter((tag) => tag.trim()),
    assets: answer.assets.map((asset) => stageAsset(asset, locate)),
    edges: answer.edges.map((edge) => stageEdge(edge, locate)),
    events: answer.memory_events.map((event, index) => stageEvent(timed(event), index, locate)),
    dictionary: answer.dictionary,
    entities: [...new Set(entities)].filter(Boolean),
    dropped: answer.dropped,
  };
}

function stageAsset(change: AssetChange, locate: Locate): StagedAsset {
  const quotes = stageQuotes(change.evidence, locate);
  return {
    localId: change.id,
    change,
    quotes,
    evidenceLevel: levelOf(change.evidenceLevel, quotes),
    callPolicy: policyFor([change.name, change.description], quotes),
  };
}

function stageEdge(change: EdgeChange, locate: Locate): StagedEdge {
  const quotes = stageQuotes(change.evidence, locate);
  return {
    change,
    quotes,
    evidenceLevel: change.evidenceLevel ? levelOf(change.evidenceLevel, quotes) : null,
    callPolicy: policyFor([], quotes),
  };
}

/** An event that the model gave no id is known by its position in the consolidated answer. */
export function eventIdOf({ id }: MemoryEventChange, index: number): string {
  return id ?? `evt_local_${index}`;
}

function stageEvent(change: MemoryEventChange, index: number, locate: Locate): StagedEvent {
  const quotes = stageQuotes(change.evidence, locate);
  return {
    localId: eventIdOf(change, index),
    change,
    quotes,
    evidenceLevel: levelOf("direct", quotes),
    callPolicy: policyFor([change.title, change.body], quotes),
  };
}

function stageQuotes(evidence: readonly EvidenceQuote[], locate: Locate): StagedQuote[] {
  return evidence.map(({ quote, note }) => ({ quote, note: note ?? null, ...locate(quote) }));
}

function levelOf(claimed: EvidenceLevel, quotes: readonly StagedQuote[]): EvidenceLevel {
  const statuses = quotes.map(({ status }) => status);
  const isFuzzy = quotes.some(({ fuzzy }) => fuzzy);
  return resolveEvidenceLevel(claimed, statuses, isFuzzy);
}

function policyFor(
  texts: readonly (string | undefined)[],
  quotes: readonly StagedQuote[],
): CallPolicy {
  return callPolicyForText([...texts, ...quotes.map(({ quote }) => quote)].join("\n"));
}
