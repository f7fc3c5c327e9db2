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

/**
 * Cuts a text along its structure: a conversation by turns, everything else by headings and whole
 * blocks. The contents, joined in order, are the text again, character for character.
 */
export function chunkStructured(
  text: string,
  docFormat: DocFormat | null | undefined,
  options: { softLimit?: number; hardLimit?: number } = {},
): StructuredChunk[] {
  if (!/\S/.test(text)) return [];
  const softLimit = Math.max(20, options.softLimit ?? 1200);
  const hardLimit = Math.max(softLimit, options.hardLimit ?? softLimit * 4);
  const spans = docFormat === "conversation_md" ? conversationSpans : documentSpans;
  return contiguous(text, spans(text, softLimit, hardLimit));
}

/** What lies between two spans goes to the earlier one. */
function contiguous(text: string, spans: Span[]): StructuredChunk[] {
  return spans.map((span, ordinal) => {
    const start = ordinal === 0 ? 0 : span.start;
    const end = spans[ordinal + 1]?.start ?? text.length;
    return { ...span, ordinal, start, end, content: text.slice(start, end) };
  });
}
