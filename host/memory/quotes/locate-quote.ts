import type { ChunkRecord } from "#store";
import type { QuoteLocation } from "./location.ts";

export type ChunkText = Pick<ChunkRecord, "chunkId" | "content">;

/**
 * Prepares chunks, given in reading order, for any number of quotes: each call of the result finds the
 * one place where a quote stands.
 */
export function quoteLocator(_chunks: readonly ChunkText[]): (quote: string) => QuoteLocation {
  throw new Error("Quotes cannot be located yet");
}

/** Finds a single quote; for several in the same chunks use `quoteLocator`. */
export function locateQuote(chunks: readonly ChunkText[], quote: string): QuoteLocation {
  return quoteLocator(chunks)(quote);
}
