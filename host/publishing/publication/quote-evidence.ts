import type { EvidenceRecord } from "#store";
import type { StagedQuote } from "../staging/staged-window.ts";
import type { WindowChunks } from "./speakers.ts";

type Quoted = Pick<EvidenceRecord, "chunkId" | "span" | "quote" | "matchStatus" | "speakerRole">;

/** A quote as evidence: one piece for each chunk it stands in, or an unmatched one if it stands in none. */
export function quotedEvidence(quote: StagedQuote, chunks: WindowChunks): Quoted[] {
  const nowhere = { chunkId: null, span: null, speakerRole: "unknown" } as const;
  if (quote.parts.length === 0) {
    return [{ ...nowhere, quote: quote.quote, matchStatus: quote.status }];
  }
  return quote.parts.map(({ chunkId, span, quote }) => {
    const chunk = chunks.get(chunkId);
    if (!chunk) return { ...nowhere, quote, matchStatus: "unmatched" };
    return { chunkId, span, quote, matchStatus: "matched", speakerRole: chunk.speakerRole };
  });
}
