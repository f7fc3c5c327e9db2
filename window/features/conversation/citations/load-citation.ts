import { routes, type EvidenceItem, type SourceChunk } from "#api";
import { api, ApiError, isNotFound } from "#window/lib";
import type { EvidenceOwner, EvidenceRef } from "../evidence/turn-evidence.ts";

/** What became of a quote since the agent read it. */
export type CitationCheck = "ready" | "deleted" | "unavailable" | "restricted" | "mismatch";

export const CHECK_TEXTS = {
  deleted: "evidence.sourceDeleted",
  unavailable: "evidence.unavailableEvidence",
  restricted: "evidence.restrictedEvidence",
  mismatch: "evidence.mismatchedEvidence",
} as const;

export interface FoundQuote extends Pick<EvidenceItem, "isConversation"> {
  status: "ready";
  sourceId: string;
  sourceTitle: string | null;
  chunk: SourceChunk;
  span: [start: number, end: number];
  quote: string;
}

export type CheckedCitation = FoundQuote | { status: Exclude<CitationCheck, "ready"> };

/** Where the quote stands word for word: at its stored span, or else at its only place in the text. */
function citationSpan(
  content: string,
  quote: string,
  stored: EvidenceItem["span"],
): [number, number] | null {
  const isThere =
    stored &&
    stored[0] >= 0 &&
    content.startsWith(quote, stored[0]) &&
    stored[1] - stored[0] === quote.length;
  if (isThere) return stored;
  const start = content.indexOf(quote);
  return start < 0 || start !== content.lastIndexOf(quote) ? null : [start, start + quote.length];
}

/** Where two memories were joined, the quotes of one have the same ids with an ending. */
const isOrBecame = (evidenceId: string, citedId: string) =>
  evidenceId === citedId || evidenceId.startsWith(`${citedId}_r`);

const readOwner = ({ kind, id }: EvidenceOwner, signal: AbortSignal) =>
  kind === "node"
    ? api(routes.graph.node, { params: { nodeId: id }, query: {}, signal })
    : api(routes.timeline.detail, { params: { eventId: id }, signal });

async function check(
  ref: EvidenceRef,
  allowSoftOnly: boolean,
  signal: AbortSignal,
): Promise<CheckedCitation> {
  const { callPolicy, evidence } = await readOwner(ref.owner, signal);
  if (callPolicy === "restricted" || (callPolicy === "soft_only" && !allowSoftOnly))
    return { status: "restricted" };

  const now = evidence.find(({ evidenceId }) => isOrBecame(evidenceId, ref.evidenceId));
  if (now?.sourceDeleted || now?.quote?.includes("source_deleted")) return { status: "deleted" };
  if (now?.status !== "active") return { status: "unavailable" };
  const { sourceId, sourceTitle, chunkId, quote, isConversation } = now;
  const isExact = now.kind === "quote" && now.matchStatus === "matched";
  if (!isExact || !quote || sourceId !== ref.sourceId || chunkId !== ref.chunkId)
    return { status: "mismatch" };

  const { items } = await api(routes.sources.body, {
    params: { sourceId },
    query: { chunkId },
    signal,
  });
  const chunk = items.find((item) => item.chunkId === chunkId);
  if (!chunk) return { status: "unavailable" };
  const span = citationSpan(chunk.content, quote, now.span);
  return span
    ? { status: "ready", sourceId, sourceTitle, chunk, span, quote, isConversation }
    : { status: "mismatch" };
}

function unavailableIfRefused(error: unknown): CheckedCitation {
  if (error instanceof ApiError && [403, 404].includes(error.status))
    return { status: "unavailable" };
  throw error;
}

const isRecordGone = (sourceId: string, signal: AbortSignal) =>
  api(routes.sources.detail, { params: { sourceId }, query: { bodyLimit: 0 }, signal }).then(
    () => false,
    isNotFound,
  );

/** Looks a quote up in the library as it is now; the transcript's copy is never shown. */
export async function loadCitation(
  ref: EvidenceRef,
  allowSoftOnly: boolean,
  signal: AbortSignal,
): Promise<CheckedCitation> {
  if (ref.sourceDeleted) return { status: "deleted" };
  const checked = await check(ref, allowSoftOnly, signal).catch(unavailableIfRefused);
  // A record that was deleted with its memories leaves no evidence to tell of it.
  if (
    checked.status === "unavailable" &&
    ref.sourceId &&
    (await isRecordGone(ref.sourceId, signal))
  )
    return { status: "deleted" };
  return checked;
}
