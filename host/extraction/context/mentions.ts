/** Whether a text mentions a name. */
export type Mentions = (name: string) => boolean;

const isAscii = (name: string) => /^[ -~]*$/.test(name);
const isWordCharacter = (character: string | undefined) =>
  character !== undefined && /[a-z\d]/.test(character);

/**
 * Whether a text in lower case mentions a name. Names in plain ASCII count as whole words only: "log"
 * is not mentioned by "catalog".
 */
export function mentionedIn(text: string, name: string): boolean {
  const wanted = name.trim().toLowerCase();
  if (!wanted) return false;
  if (!isAscii(wanted)) return text.includes(wanted);
  for (let at = text.indexOf(wanted); at >= 0; at = text.indexOf(wanted, at + 1)) {
    if (!isWordCharacter(text[at - 1]) && !isWordCharacter(text[at + wanted.length])) return true;
  }
  return false;
}

/**
 * The same for very many names against one long text: what the text is made of is collected once, and
 * only names that can occur are looked for.
 */
export function mentionsIn(text: string): Mentions {
  const lowered = text.toLowerCase();
  const words = new Set(lowered.match(/[a-z\d]+/g));
  const pairs = new Set<number>();
  for (let at = 1; at < lowered.length; at++) pairs.add(pairAt(lowered, at));

  return (name) => {
    const wanted = name.trim().toLowerCase();
    if (isAscii(wanted)) {
      const own = wanted.match(/[a-z\d]+/g) ?? [];
      return own.every((word) => words.has(word)) && mentionedIn(lowered, wanted);
    }
    for (let at = 1; at < wanted.length; at++) {
      if (!pairs.has(pairAt(wanted, at))) return false;
    }
    return lowered.includes(wanted);
  };
}

/** Two neighbouring characters as one small integer. */
function pairAt(text: string, at: number): number {
  return (text.charCodeAt(at - 1) << 16) | text.charCodeAt(at);
}

/** At most `cap` items, those first of which the text mentions a name; all are alike without a text. */
export function pickKnown<T>(
  items: readonly T[],
  namesOf: (item: T) => readonly string[],
  mentions: Mentions | null,
  cap: number,
): T[] {
  if (!mentions) return items.slice(0, cap);
  const [mentioned, others]: [T[], T[]] = [[], []];
  for (const item of items) {
    // Looking for a name in a long text takes time.
    if (mentioned.length === cap) return mentioned;
    (namesOf(item).some(mentions) ? mentioned : others).push(item);
  }
  return [...mentioned, ...others].slice(0, cap);
}
