import type { HitAdmission, HitContext } from "#access";
import { countHits, type SearchHit, type SearchPage } from "#store";
import { isAskedFor, readRecallCandidate } from "./candidate.ts";
import type { AskedTime } from "./occurred-within.ts";
import type { RecallRequest, RecallTarget, SemanticCandidate } from "./request.ts";
import { retrievalUnits } from "./retrieval-units.ts";

/** How little the first places of a list are worth more than the later ones; found with the real model. */
const RRF_K = 3;
/** Rows of a full-text page for each hit that is asked for. */
const PAGE_FACTOR = 4;
const MOST_PAGES = 4;

type Admission = Extract<HitAdmission, { allowed: true }>;

/** A memory that the reader may see, with its places in the lists of the ways to find it. */
export type Finding = Admission & {
  key: string;
  /** It is called exactly what the question says. */
  exact: boolean;
  /** Its name is a part of the question. */
  isMentioned: boolean;
  /** Enough words of the question stand in what the reader sees of it. */
  isCovered: boolean;
  /** All of them do. No likeness of meaning comes before that. */
  hasEveryTerm: boolean;
  semanticRank: number | null;
  /** Its place among what happened in the time that is asked about. */
  timeRank: number | null;
  /** Its claims that are near to the question in meaning. */
  nearClaims: Set<string>;
};

export type SearchTerms = {
  /** The question's own terms and what the dictionary adds to them. */
  terms: string[];
  ownTerms: string[];
  /** Those of `terms` by which this reader may find something. */
  searched: string[];
  minHits: number;
};

/**
 * Collects what may answer a question. What a memory is worth adds up over all ways in which it was
 * found. Reading one costs far more than finding it, so of all that have the words only those are read
 * that can come first.
 */
export class Findings {
  scanned = 0;
  pagesRead = 0;
  /** There was more to look at, but it has to end somewhere. */
  isExhausted = false;
  /** The rules that kept something out. */
  readonly rules = new Set<string>();
  readonly #context: HitContext;
  readonly #request: RecallRequest;
  readonly #search: SearchTerms;
  readonly #findings = new Map<string, Finding | null>();
  /** The ids of the nodes that the question names. */
  #named: ReadonlySet<string> = new Set();
  readonly #textRanks = new Map<string, number>();

  constructor(context: HitContext, request: RecallRequest, search: SearchTerms) {
    this.#context = context;
    this.#request = request;
    this.#search = search;
  }

  /**
   * Adds the nodes that are called as the question says, in the order of their ids, and those that its words
   * stand for. A person is a node in each of thousands of records, so only enough of those are read.
   */
  addNamed(called: readonly string[], meant: readonly string[]): void {
    this.#named = new Set([...called, ...meant]);
    for (const memoryId of meant) this.#read({ kind: "node", memoryId });
    let admitted = 0;
    for (const memoryId of called) {
      if (this.#read({ kind: "node", memoryId }) && ++admitted > this.#request.limit) return;
    }
  }

  /** Adds the entities that the question speaks of. They count like the first of a list. */
  addMentioned(nodeIds: readonly string[]): void {
    for (const memoryId of nodeIds) {
      const finding = this.#read({ kind: "node", memoryId });
      if (finding) finding.isMentioned = true;
    }
  }

  addSimilar(candidates: readonly SemanticCandidate[]): void {
    for (const [index, candidate] of candidates.entries()) {
      const finding = this.#read(candidate);
      const { unitKey, textHash } = candidate;
      // The passage may have changed since its vector was made.
      const passage =
        finding &&
        retrievalUnits(finding).find(
          (each) => each.unitKey === unitKey && each.textHash === textHash,
        );
      if (!passage) continue;
      finding.semanticRank ??= index + 1;
      if (passage.contribId) finding.nearClaims.add(passage.contribId);
      this.scanned++;
    }
  }

  /** Adds what has the words of the question. Comes after those: they tell when there is enough. */
  addWorded(): void {
    const kinds = (["node", "event", "chunk"] as const).filter((kind) =>
      isAskedFor(kind, this.#request),
    );
    const pageSize = this.#pageSize;
    // Sorting all that match is what takes the time, so every page comes from one search.
    const found = kinds.map((kind) => ({ kind, ...this.#find(kind, pageSize * MOST_PAGES) }));
    const pages = (offset: number, end?: number) =>
      found.map(({ kind, items }) => ({ kind, offset, items: items.slice(offset, end) }));
    if (this.#addPages(pages(0, pageSize), pageSize)) return;
    if (this.#addPages(pages(pageSize), pageSize)) return;
    this.isExhausted = found.some(({ more }) => more);
  }

  /**
   * Adds what happened in a stretch of time, behind all that has the words: "What did I do in March?" has
   * none that a memory of March would hold. The user's own events come first, and of each kind the latest.
   */
  addDated({ from, until }: AskedTime): void {
    if (!isAskedFor("event", this.#request)) return;
    const { memory } = this.#context.store;
    const range = {
      after: from?.toISOString(),
      // SQLite knows no later year.
      before: until && until.getUTCFullYear() <= 9999 ? until.toISOString() : undefined,
      limit: this.#request.limit + 1,
    };
    const own = memory.timeline(range).map(({ eventId }) => eventId);
    const eventIds = new Set([...own, ...memory.latestIdsWithin(range)]);
    let rank = this.#pageSize * MOST_PAGES;
    for (const memoryId of eventIds) {
      const finding = this.#read({ kind: "event", memoryId });
      if (finding) finding.timeRank = ++rank;
    }
    this.scanned += eventIds.size;
  }

  /** Everything found, best first. */
  ranked(): Finding[] {
    return [...this.#findings.values()]
      .filter((finding) => finding !== null)
      .map((finding) => ({ finding, score: this.#scoreOf(finding) }))
      .filter(({ score }) => score > 0)
      .toSorted(
        (a, b) =>
          Number(b.finding.exact) - Number(a.finding.exact) ||
          Number(b.finding.hasEveryTerm) - Number(a.finding.hasEveryTerm) ||
          b.score - a.score ||
          (a.finding.key < b.finding.key ? -1 : 1),
      )
      .map(({ finding }) => finding);
  }

  /** Reads rows of equal rank together; true when no later row can be among the best. */
  #addPages(pages: WordedPage[], pageSize: number): boolean {
    for (const { kind, offset, items } of pages) {
      this.pagesRead += Math.ceil(items.length / pageSize);
      this.scanned += items.length;
      for (const [index, { id }] of items.entries()) {
        this.#textRanks.set(`${kind}:${id}`, offset + index + 1);
      }
      if (kind === "node") this.#readNamed(items);
    }
    const length = Math.max(0, ...pages.map(({ items }) => items.length));
    for (let index = 0; index < length; index++) {
      if (this.#hasEnoughAbove((pages[0]?.offset ?? 0) + index + 1)) {
        for (const page of pages) this.#readWithEveryTerm(page);
        return true;
      }
      for (const { kind, items } of pages) {
        const row = items[index];
        if (!row) continue;
        // Most rows without enough words are told by the index alone.
        const finding = this.#covers(row.tokens()) && this.#read({ kind, memoryId: row.id });
        if (finding === false || finding?.isCovered === false) this.rules.add("term_coverage");
      }
    }
    return false;
  }

  /** Of the named nodes those come first that the words find best. */
  #readNamed(rows: readonly SearchHit[]): void {
    let best = 0;
    for (const { id } of rows) {
      const finding = this.#named.has(id) ? this.#read({ kind: "node", memoryId: id }) : null;
      if (finding?.hasEveryTerm && ++best >= this.#request.limit) return;
    }
  }

  /** Rows with every term of the question come first whatever their score. */
  #readWithEveryTerm({ kind, items }: WordedPage): void {
    const rows = items.values().filter(({ tokens }) => this.#holdsEveryTerm(tokens()));
    for (const { id } of rows.take(this.#request.limit)) this.#read({ kind, memoryId: id });
  }

  /** Whether more hits than wanted are better than any row of this rank. */
  #hasEnoughAbove(textRank: number): boolean {
    let above = 0;
    for (const finding of this.#findings.values()) {
      if (!finding) continue;
      if (finding.exact || this.#scoreOf(finding) > 1 / (RRF_K + textRank)) above++;
    }
    return above > this.#request.limit;
  }

  get #pageSize(): number {
    return Math.max(8, this.#request.limit * PAGE_FACTOR);
  }

  #scoreOf(finding: Finding): number {
    const { key, exact, isMentioned, isCovered, semanticRank, timeRank } = finding;
    const textRank = isCovered ? this.#textRanks.get(key) : undefined;
    return (
      (exact ? 1 / RRF_K : 0) +
      (isMentioned ? 1 / (RRF_K + 1) : 0) +
      (textRank ? 1 / (RRF_K + textRank) : 0) +
      (semanticRank ? 1 / (RRF_K + semanticRank) : 0) +
      (timeRank ? 1 / (RRF_K + timeRank) : 0)
    );
  }

  #find(kind: SearchHit["kind"], limit: number): SearchPage {
    const { search } = this.#context.store;
    const find = { node: "nodes", event: "events", chunk: "chunks" } as const;
    const sourceIds = this.#request.filters?.sourceIds;
    return search[find[kind]](this.#search.searched, { limit, sourceIds });
  }

  /** Reads a memory once, however often it is found. */
  #read(target: RecallTarget): Finding | null {
    const key = `${target.kind}:${target.memoryId}`;
    const known = this.#findings.get(key);
    if (known !== undefined) return known;
    const admission = readRecallCandidate(this.#context, this.#request, target);
    let finding: Finding | null = null;
    if (admission?.allowed) {
      const isCovered = this.#covers(admission.visibleText);
      const hasEveryTerm = this.#holdsEveryTerm(admission.visibleText);
      const found = {
        exact: target.kind === "node" && this.#named.has(target.memoryId),
        isMentioned: false,
        semanticRank: null,
        timeRank: null,
        nearClaims: new Set<string>(),
      };
      finding = { ...admission, key, isCovered, hasEveryTerm, ...found };
    } else if (admission) {
      this.rules.add(admission.rule);
    }
    this.#findings.set(key, finding);
    return finding;
  }

  #holdsEveryTerm(text: string): boolean {
    const { ownTerms } = this.#search;
    return ownTerms.length > 0 && countHits(ownTerms, text) === ownTerms.length;
  }

  #covers(text: string): boolean {
    const { terms, minHits } = this.#search;
    return countHits(terms, text) >= minHits;
  }
}

type WordedPage = {
  kind: SearchHit["kind"];
  offset: number;
  items: SearchHit[];
};
