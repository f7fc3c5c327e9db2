import type { DocFormat } from "#vocabulary";
import { conversationSpans } from "./conversation-spans.ts";
import { documentSpans } from "./document-spans.ts";

/** The first two occur only in conversations, the others only in other texts. */
export const CHUNK_UNITS = [
  "header",
  "turn",
  "heading",
  "paragraph",
  "list",
  "table",
  "code",
  "quote",
] as const;
export type ChunkUnit = (typeof CHUNK_UNITS)[number];

/** A stretch of the text that belongs together; offsets count UTF-16 units. */
export type Span = {
  start: number;
  end: number;
  unit: ChunkUnit;
  /** The headings above it, outermost first. */
  path: string[];
  /** It goes on with the turn that the span before it began. */
  continuation?: true;
};

export type StructuredChunk = Span & { ordinal: number; content: string };

type Limits = { softLimit?: number; hardLimit?: number };

/**
 * Cuts a text along its structure: a conversation by turns, everything else by headings and whole
 * blocks. The contents, joined in order, are the text again, character for character.
 */
export function chunkStructured(
  text: string,
  docFormat: DocFormat | null | undefined,
  limits: Limits = {},
): StructuredChunk[] {
  return [...structuredChunks(text, docFormat, limits)];
}

/** The same one after the other, for a text too long to be cut in one go. */
export function* structuredChunks(
  text: string,
  docFormat: DocFormat | null | undefined,
  limits: Limits = {},
): Generator<StructuredChunk> {
  if (!/\S/.test(text)) return;
  const softLimit = Math.max(20, limits.softLimit ?? 1200);
  const hardLimit = Math.max(softLimit, limits.hardLimit ?? softLimit * 4);
  const spansOf = docFormat === "conversation_md" ? conversationSpans : documentSpans;

  // What lies between two spans goes to the earlier one.
  let ordinal = 0;
  let start = 0;
  let span: Span | null = null;
  for (const next of spansOf(text, softLimit, hardLimit)) {
    if (span) {
      yield { ...span, ordinal, start, end: next.start, content: text.slice(start, next.start) };
      ordinal++;
      start = next.start;
    }
    span = next;
  }
  if (span) yield { ...span, ordinal, start, end: text.length, content: text.slice(start) };
}
