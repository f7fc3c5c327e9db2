import type { MatchStatus } from "#vocabulary";

/** Start and end (exclusive) in a text, in UTF-16 code units. */
export type Span = [start: number, end: number];

/** The part of a quote that lies in one chunk, in the chunk's own words. */
export type QuotePart = { chunkId: string; span: Span; quote: string };

export type QuoteLocation = {
  status: MatchStatus;
  /** One part, or two across the boundary of neighbouring chunks; none unless it is matched. */
  parts: QuotePart[];
  /** Whether the chunk words it a little differently. */
  fuzzy: boolean;
};
