import type { Span } from "#memory";
import type { ChunkRecord } from "#store";
import { commonWords, wordsOf } from "../common-words.ts";

const segmenter = new Intl.Segmenter("zh", { granularity: "sentence" });

/** How many words a sentence must share with another one to say the same. */
const FEWEST_COMMON = 0.5;

function sentencesOf(text: string) {
  return Array.from(segmenter.segment(text), ({ index, segment }) => {
    const span: Span = [index, index + segment.length];
    return { span, segment, words: wordsOf(segment) };
  });
}

/** Finds the sentences in a record's new text that put a passage of the old one in other words. */
export function rewordedPassagesIn(chunks: readonly ChunkRecord[]) {
  let said: ({ chunk: ChunkRecord } & ReturnType<typeof sentencesOf>[number])[] | undefined;
  return (text: string, [from, to]: Span) => {
    // A long record takes its time, and most passages stand in the new text as they were.
    said ??= chunks.flatMap((chunk) =>
      sentencesOf(chunk.content).map((sentence) => ({ chunk, ...sentence })),
    );
    const passage = sentencesOf(text).filter(({ span }) => span[0] < to && from < span[1]);
    const words = new Set(passage.flatMap((sentence) => [...sentence.words]));
    return said
      .filter((sentence) => commonWords(sentence.words, words) >= FEWEST_COMMON)
      .filter(({ segment }) => !text.includes(segment.trim()));
  };
}
