import type { AssetResult } from "#model-results";
import { oneLine, uniqueNames } from "#text";
import { mentionedIn, pickKnown, type Mentions } from "./mentions.ts";

const KNOWN_CONFIRMED_CAP = 60;
const KNOWN_PENDING_CAP = 40;
const KNOWN_ENTITY_CAP = 100;
const KNOWN_TAG_CAP = 60;

type KnownTerm = { term: string; aliases: readonly string[]; target: string | null };

/** What the library has names for already. */
export type KnownTerms = {
  confirmed: readonly KnownTerm[];
  /** Words about which the user has been asked. */
  pending: readonly string[];
  entities: readonly KnownEntity[] | AsyncIterable<KnownEntity>;
};

type KnownEntity = { name: string; aliases: readonly string[] };

/** The names that the model is to use again and not to propose anew; first those in the text. */
export async function knownTermsBlock(
  { confirmed, pending, entities }: KnownTerms,
  mentions: Mentions | null,
): Promise<string> {
  const terms = await pickKnown(
    confirmed,
    ({ term, aliases }) => [term, ...aliases],
    mentions,
    KNOWN_CONFIRMED_CAP,
  );
  const asked = await pickKnown(
    uniqueNames(pending),
    (term) => [term],
    mentions,
    KNOWN_PENDING_CAP,
  );
  const named = await pickKnown(
    withUniqueNames(entities),
    ({ name, aliases }) => [name, ...aliases],
    mentions,
    KNOWN_ENTITY_CAP,
  );
  const lines = [
    terms.length > 0 && `已确认的词典:${terms.map(termLabel).join("、")}`,
    asked.length > 0 && `已经提过、等用户确认的词:${asked.join("、")}`,
    named.length > 0 &&
      `图谱里已有的实体(沿用这些名字):${named.map(({ name }) => name).join("、")}`,
  ].filter(Boolean);
  if (lines.length === 0) return "";
  return ["【已知词表(词典候选只提这里没有的;这些词直接沿用,不要再提)】", ...lines].join("\n");
}

/** The first entity of each name, with its name on one line. */
async function* withUniqueNames(entities: KnownTerms["entities"]): AsyncGenerator<KnownEntity> {
  const told = new Set([""]);
  for await (const entity of entities) {
    const name = oneLine(entity.name);
    if (!told.has(name)) yield { ...entity, name };
    told.add(name);
  }
}

function termLabel({ term, aliases, target }: KnownTerm): string {
  const others = uniqueNames(aliases).join(" / ");
  const meaning = oneLine(target ?? "");
  return `${oneLine(term)}${others && `(也写作 ${others})`}${meaning && ` → ${meaning}`}`;
}

/** The library's tags, each with the number of its records from two on. */
export function knownTagsBlock(tags: readonly { name: string; sourceCount: number }[]): string {
  const labels = tags
    .map(({ name, sourceCount }) => ({ name: oneLine(name), sourceCount }))
    .filter(({ name }) => name)
    .slice(0, KNOWN_TAG_CAP)
    .map(({ name, sourceCount }) => (sourceCount > 1 ? `${name}(${sourceCount})` : name));
  if (labels.length === 0) return "";
  return `【已知标签(tags 优先从这里选;没有贴切的才新造)】\n${labels.join("、")}`;
}

/** The result without proposed words that the window's text does not hold. */
export function groundDictionary(result: AssetResult, windowText: string): AssetResult {
  if (result.dictionary.length === 0) return result;
  const text = oneLine(windowText.normalize("NFKC")).toLowerCase();
  const compact = text.replaceAll(" ", "");
  const isGrounded = (proposed: string) => {
    const term = oneLine(proposed.normalize("NFKC"));
    if (mentionedIn(text, term)) return true;
    // Chinese is often typed with blanks between words.
    return /[^ -~]/.test(term) && compact.includes(term.replaceAll(" ", "").toLowerCase());
  };
  return { ...result, dictionary: result.dictionary.filter(({ term }) => isGrounded(term)) };
}
