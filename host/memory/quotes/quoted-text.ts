import { normalizeForMatch } from "#text";
import type { Span } from "./location.ts";

/**
 * A text in its normal form with the way back. Normalisation drops and expands characters, so each unit
 * of `concat` knows the character (grapheme cluster) of the text that it comes from.
 */
type Segments = { concat: string; starts: number[]; ends: number[] };

const graphemes = new Intl.Segmenter("und", { granularity: "grapheme" });

function segmentsOf(text: string): Segments {
  const normalForms = new Map<string, string>();
  const segments: Segments = { concat: "", starts: [], ends: [] };
  for (const { segment, index } of graphemes.segment(text)) {
    let normal = normalForms.get(segment);
    if (normal === undefined) normalForms.set(segment, (normal = normalizeForMatch(segment)));
    segments.concat += normal;
    for (let unit = 0; unit < normal.length; unit++) {
      segments.starts.push(index);
      segments.ends.push(index + segment.length);
    }
  }
  return segments;
}

/** Whether a normal offset lies between two characters of the text, not within one. */
export function isBoundary({ starts }: Segments, offset: number): boolean {
  return starts[offset - 1] !== starts[offset];
}

/** The characters of the text from which a non-empty stretch of its normal form comes. */
export function originalSpan({ starts, ends }: Segments, [start, end]: Span): Span {
  return [starts[start]!, ends[end - 1]!];
}

export const GRAM = 4;

/** A text in which several quotes are looked up; what they share is worked out once, when first needed. */
export class QuotedText {
  readonly content: string;
  readonly #cut: () => Segments;
  #normal: string | undefined;
  #segments: Segments | undefined;
  #grams: Map<string, number[]> | undefined;

  constructor(content: string, cut = () => segmentsOf(content)) {
    this.content = content;
    this.#cut = cut;
  }

  /** The second text follows the first without a separator; neither is cut into characters again. */
  static joined(first: QuotedText, second: QuotedText): QuotedText {
    const length = first.content.length;
    const shifted = (offsets: number[]) => offsets.map((offset) => offset + length);
    return new QuotedText(first.content + second.content, () => ({
      concat: first.segments.concat + second.segments.concat,
      starts: [...first.segments.starts, ...shifted(second.segments.starts)],
      ends: [...first.segments.ends, ...shifted(second.segments.ends)],
    }));
  }

  /** The normal form alone, which is quick: it tells whether to look closer. */
  get normal(): string {
    return (this.#normal ??= normalizeForMatch(this.content));
  }

  get segments(): Segments {
    return (this.#segments ??= this.#cut());
  }

  /** For each 4-gram of a piece, its places in the normal form, in ascending order. */
  placesOfGrams(piece: string): (readonly number[])[] {
    const grams = (this.#grams ??= gramsOf(this.segments.concat));
    return fourGrams(piece).map((gram) => grams.get(gram) ?? []);
  }
}

/** The 4-grams of a text, in order. */
function fourGrams(text: string): string[] {
  const count = Math.max(0, text.length - GRAM + 1);
  return Array.from({ length: count }, (_, at) => text.slice(at, at + GRAM));
}

function gramsOf(text: string): Map<string, number[]> {
  const grams = new Map<string, number[]>();
  fourGrams(text).forEach((gram, at) => {
    const places = grams.get(gram);
    if (places) places.push(at);
    else grams.set(gram, [at]);
  });
  return grams;
}
