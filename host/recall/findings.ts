import type { HitAdmission, HitContext } from "#reading";
import { countHits, type RetrievalKind } from "#store";
import { isAskedFor, readRecallCandidate } from "./candidate.ts";
import type { RecallRequest, RecallTarget, SemanticCandidate } from "./request.ts";
import { retrievalUnits } from "./retrieval-units.ts";

/** How much the first places of a list are worth more than the later ones. */
const RRF_K = 60;
/** Rows of a full-text page for each hit that is asked for. */
const PAGE_FACTOR = 4;
const MOST_PAGES = 4;

type Admission = Extract<HitAdmission, { allowed: true }>;

export type Finding = Admission & {
  key: string;
  /** It is called exactly what the question says. */
  exact: boolean;
  score: number;
};

/** A memory that was read, with its places in the lists of the three ways to find it. */
type Read = Admission & {
  key: string;
  /** It holds enough words of the question to count as found by them. */
  isCovered: boolean;
  exact: boolean;
  semanticRank?: number;
};

export type SearchTerms = { terms: string[]; minHits: number };

/**
 * Collects what may answer a question. A memory's worth adds up over all ways in which it was found.
 * Reading a memory costs far more than finding it, so of a page of rows only as many are read as can
 * come first.
 */
export class Findings {
  scanned = 0;
  pagesRead = 0;
  /** Some way of searching ended before it had found enough. */
  isExhausted = false;
  /** The rules that kept something out. */
  readonly rules = new Set<string>();
  readonly #context: HitContext;
  readonly #request: RecallRequest;
  readonly #search: SearchTerms;
  readonly #read = new Map<string, Read | null>();
  readonly #textRanks = new Map<string, number>();

  constructor(context: HitContext, request: RecallRequest, search: SearchTerms) {
    this.#context = context;
    this.#request = request;
    this.#search = search;
  }

  addNamed(nodeIds: Iterable<string>): void {
    for (const memoryId of nodeIds) {
      const read = this.#open({ kind: "node", memoryId });
      if (read) read.exact = true;
    }
  }

  /** Adds the memories of a kind in which the words stand, page by page until there are enough. */
  addWorded(kind: RetrievalKind): void {
    if (!isAskedFor(kind, this.#request)) return;
    const { limit } = this.#request;
    const pageSize = Math.max(8, limit * PAGE_FACTOR);
    const { items, more } = this.#page(kind, pageSize * MOST_PAGES);
    const prefix = `${kind}:`;
    let found = [...this.#read].filter(([key, read]) => read && key.startsWith(prefix)).length;
    for (let start = 0; start < items.length; start += pageSize) {
      const page = items.slice(start, start + pageSize);
      this.pagesRead++;
      this.scanned += page.length;
      page.forEach(({ id }, index) => this.#textRanks.set(prefix + id, start + index + 1));
      for (const { id } of page) {
        // One more than wanted tells that there are more.
        if (found > limit) break;
        const isNew = !this.#read.has(prefix + id);
        const read = this.#open({ kind, memoryId: id });
        if (read && !read.isCovered) this.rules.add("term_coverage");
        else if (read && isNew) found++;
      }
      if (found >= limit) return;
    }
    if (more) this.isExhausted = true;
  }

  addSimilar(candidates: readonly SemanticCandidate[]): void {
    for (const [index, candidate] of candidates.entries()) {
      const read = this.#open(candidate);
      const { unitKey, textHash } = candidate;
      // The passage may have changed since its vector was made.
      const isCurrent =
        read &&
        retrievalUnits(read).some(
          (passage) => passage.unitKey === unitKey && passage.textHash === textHash,
        );
      if (!isCurrent) continue;
      read.semanticRank ??= index + 1;
      this.scanned++;
    }
  }

  /** Everything found, best first. */
  ranked(): Finding[] {
    return [...this.#read.values()]
      .flatMap((read) => (read ? { ...read, score: this.#scoreOf(read) } : []))
      .filter(({ score }) => score > 0)
      .toSorted(
        (a, b) =>
          Number(b.exact) - Number(a.exact) || b.score - a.score || (a.key < b.key ? -1 : 1),
      );
  }

  #scoreOf({ key, exact, isCovered, semanticRank }: Read): number {
    const textRank = isCovered ? this.#textRanks.get(key) : undefined;
    return (
      (exact ? 1 / RRF_K : 0) +
      (textRank ? 1 / (RRF_K + textRank) : 0) +
      (semanticRank ? 2 / (RRF_K + semanticRank) : 0)
    );
  }

  #page(kind: RetrievalKind, limit: number) {
    const { search } = this.#context.store;
    const { terms } = this.#search;
    if (kind === "node") return search.nodes(terms, { limit });
    return kind === "event" ? search.events(terms, { limit }) : search.chunks(terms, { limit });
  }

  /** Reads a memory once, however often it is found. */
  #open(target: RecallTarget): Read | null {
    const key = `${target.kind}:${target.memoryId}`;
    const known = this.#read.get(key);
    if (known !== undefined) return known;
    const admission = readRecallCandidate(this.#context, this.#request, target);
    let read: Read | null = null;
    if (admission?.allowed) {
      const { terms, minHits } = this.#search;
      const isCovered = countHits(terms, admission.visibleText) >= minHits;
      read = { ...admission, key, isCovered, exact: false };
    } else if (admission) {
      this.rules.add(admission.rule);
    }
    this.#read.set(key, read);
    return read;
  }
}
