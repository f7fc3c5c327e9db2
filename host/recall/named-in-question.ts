import { isNoiseAlone, type SqliteStoreImpl } from "#store";
import { normalizeName } from "#text";

const KINDS = ["person", "org", "project"] as const;
/** Somebody may be an entity in each of thousands of records. Among more than these the words choose. */
const MOST_OF_A_KIND = 8;
/** A question with more words or Chinese characters asks about more than a name. */
const MOST_PIECES = 40;
const LONGEST_NAME = 6;

/**
 * The people, organisations and projects that a question asks about and nothing else, as in "陈默是谁？".
 * Grandma's apple pie has nothing to do with a company named Apple, nor 大小文件 with 小文.
 */
export function namedInQuestion({ graph }: SqliteStoreImpl, question: string): string[] {
  const pieces = [...question.matchAll(/\p{Script=Han}|(?:(?!\p{Script=Han})[\p{L}\p{N}])+/gu)];
  if (pieces.length > MOST_PIECES) return [];
  const names = new Set<string>();
  for (const [first, { index: start }] of pieces.entries()) {
    for (const { 0: last, index } of pieces.slice(first, first + LONGEST_NAME)) {
      const end = index + last.length;
      const isAll = isNoiseAlone(`${question.slice(0, start)} ${question.slice(end)}`);
      if (isAll && end - start > 1) names.add(normalizeName(question.slice(start, end)));
    }
  }
  return KINDS.flatMap((kind) => {
    const called = graph.names.called([...names], kind, MOST_OF_A_KIND + 1);
    return called.length > MOST_OF_A_KIND ? [] : called.map(({ nodeId }) => nodeId);
  });
}
