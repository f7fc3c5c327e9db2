import { setImmediate } from "node:timers/promises";
import { isAscii, isWholeName, isWordCharacter } from "#text";

/** Whether a text mentions a name. */
export type Mentions = (name: string) => boolean;

/** Whether a text in lower case mentions a name. */
export function mentionedIn(text: string, name: string): boolean {
  const wanted = name.trim().toLowerCase();
  if (!wanted) return false;
  for (let at = text.indexOf(wanted); at >= 0; at = text.indexOf(wanted, at + 1)) {
    if (isWholeName(text, at, wanted)) return true;
  }
  return false;
}

/** Indexing this many characters takes some 10 milliseconds. */
const PORTION = 100_000;

/**
 * For very many names and one long text: the text's words and character pairs are indexed once, and only
 * names that consist of them are searched for.
 */
export async function mentionsIn(text: string): Promise<Mentions> {
  const lowered = text.toLowerCase();
  const words = new Set<string>();
  const pairs = new Set<number>();
  let start = 0;
  while (start < lowered.length) {
    let end = Math.min(start + PORTION, lowered.length);
    while (isWordCharacter(lowered[end])) end++;
    for (const word of lowered.slice(start, end).match(/[a-z\d]+/g) ?? []) words.add(word);
    for (let at = start; at < end; at++) pairs.add(pairAt(lowered, at));
    start = end;
    await setImmediate();
  }

  return (name) => {
    const wanted = name.trim().toLowerCase();
    if (isAscii(wanted)) {
      const own = wanted.match(/[a-z\d]+/g) ?? [];
      return own.every((word) => words.has(word)) && mentionedIn(lowered, wanted);
    }
    for (let at = 1; at < wanted.length; at++) {
      if (!pairs.has(pairAt(wanted, at - 1))) return false;
    }
    return lowered.includes(wanted);
  };
}

/** Two neighbouring characters as one small integer. */
function pairAt(text: string, at: number): number {
  return (text.charCodeAt(at) << 16) | text.charCodeAt(at + 1);
}

/** At most `cap` items; where there is a text, those first of which it mentions a name. */
export async function pickKnown<T>(
  items: readonly T[] | AsyncIterable<T>,
  namesOf: (item: T) => readonly string[],
  mentions: Mentions | null,
  cap: number,
): Promise<T[]> {
  const [mentioned, others]: [T[], T[]] = [[], []];
  for await (const item of items) {
    if (mentions && namesOf(item).some(mentions)) mentioned.push(item);
    else if (others.length < cap) others.push(item);
    // Looking for a name in a long text takes time.
    if ((mentions ? mentioned : others).length === cap) break;
  }
  return [...mentioned, ...others].slice(0, cap);
}
