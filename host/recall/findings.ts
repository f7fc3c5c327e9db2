import type { HitContext } from "#access";
import { countHits, endOfPlainSearch, holdsAll, type SourceRecord } from "#store";
import { isAskedFor, readRecallCandidate } from "./candidate.ts";
import { byWorth, scoreOf, worth, type Finding } from "./finding.ts";
import { happenedInRecords, happenedWithin } from "./happened-within.ts";
import type { AskedTime } from "./occurred-within.ts";
import type { RecallRequest, RecallTarget, SemanticCandidate } from "./request.ts";
import { retrievalUnits } from "./retrieval-units.ts";
import { findWorded, type SearchTerms, type WordedRow } from "./worded-rows.ts";

/** Rows of a full-text page for each hit that is asked for. */
const PAGE_FACTOR = 4;
const MOST_PAGES = 4;
/** For an outside tool, which may see none of the best: what is sensitive is often told again and again. */
const MOST_PAGES_OUTSIDE = 50;
/** Events of the time that is asked about. */
const MOST_DATED = 1000;

/**
 * Collects what may answer a question. Reading a memory costs far more than finding it, so of all that have
 * the words only those are read that can come first.
 */
export class Findings {
  scanned = 0;
  pagesRead = 0;
  /** There was more to look at, but it has to end somewhere. */
  isExhausted = false;
  /** The time was over before all texts were looked through. */
  isOutOfTime = false;
  /** The rules that kept something out. */
  readonly rules = new Set<string>();
  readonly #context: HitContext;
  readonly #request: RecallRequest;
  readonly #search: SearchTerms;
  readonly #pageSize: number;
  readonly #findings = new Map<string, Finding | null>();
  /** The ids of the nodes that the question names. */
  #named: ReadonlySet<string> = new Set();
  #minHits: number;

  constructor(context: HitContext, request: RecallRequest, search: SearchTerms) {
    this.#context = context;
    this.#request = request;
    this.#search = search;
    this.#minHits = search.minHits;
    this.#pageSize = Math.max(8, request.limit * PAGE_FACTOR);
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

  /** Adds the entities that the question asks about. They count like the first of a list. */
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

  /**
   * Adds what has the words of the question. Call it after the others: what they have found tells when
   * there is enough.
   */
  addWorded(): void {
    const { filters } = this.#request;
    // Sorting all that match is what takes the time, so every page comes from one search.
    const { external } = this.#context;
    const limit = this.#pageSize * (external ? MOST_PAGES_OUTSIDE : MOST_PAGES);
    const page = { limit, filters, external, end: endOfPlainSearch() };
    const found = (["node", "event", "chunk"] as const)
      .filter((kind) => isAskedFor(kind, this.#request))
      .flatMap((kind) => findWorded(this.#context.store, this.#search, kind, page));
    this.isOutOfTime = found.some(({ isOutOfTime }) => isOutOfTime);
    const pages = (from: number, to?: number) => found.map(({ rows }) => rows.slice(from, to));
    if (this.#addPages(pages(0, this.#pageSize))) return;
    if (this.#addPages(pages(this.#pageSize))) return;
    this.isExhausted = found.some(({ more }) => more);
    if (this.#minHits === 1 || this.ranked().length > 0) return;
    // Better what has one word of the question than nothing.
    this.#minHits = 1;
    for (const { rows } of found) {
      const admitted = rows.values().filter((row) => this.#readRow(row)?.textRank);
      admitted.take(this.#request.limit + 1).toArray();
    }
  }

  /**
   * Adds what happened or is due in a stretch of time: "What did I do in March?" has no word that a memory of
   * March would hold.
   */
  addDated(time: AskedTime): void {
    if (!isAskedFor("event", this.#request)) return;
    const { filters, limit } = this.#request;
    const { store } = this.#context;
    // Many are only looked at where the first ones are withheld from the reader, or not what is asked for.
    for (const most of [limit + 1, MOST_DATED]) {
      const found = filters?.sourceIds?.length
        ? [happenedInRecords(store, filters, most)]
        : happenedWithin(store, time, most);
      const isEnough = found.map((ids) => this.#readDated(ids) > limit || ids.length < most);
      if (isEnough.every(Boolean)) return;
    }
  }

  /**
   * Adds the beginnings of the records that are called as the question says, where no memory and no passage has all of
   * its words: "the voice memo from Sunday" may be the name of a file. Names may tell an outside tool what is withheld.
   */
  addRecords(): SourceRecord[] {
    const { ownTerms } = this.#search;
    const [best] = this.ranked();
    const isFound = best && (best.exact || best.hasEveryTerm);
    const { external, store } = this.#context;
    if (isFound || external || ownTerms.length === 0 || !isAskedFor("chunk", this.#request))
      return [];
    return store.sources.called(ownTerms, this.#request.limit).filter((source) => {
      const names = [source.userTitle, source.generatedTitle, source.originalFilename].join(" ");
      if (!this.#holdsEveryTerm(names.replaceAll("_", " "))) return false;
      const beginning = store.chunks.listBySource(source.sourceId, { limit: 2 });
      // A conversation begins with a line that only has its title and date.
      const first = beginning.find(({ anchor }) => anchor.unit !== "header") ?? beginning[0];
      const finding = first && this.#read({ kind: "chunk", memoryId: first.chunkId });
      if (finding) Object.assign(finding, { textRank: 1, hasEveryTerm: true });
      return Boolean(finding);
    });
  }

  /** Everything found, best first. */
  ranked(): Finding[] {
    return [...this.#findings.values()]
      .filter((finding) => finding !== null)
      .filter((finding) => scoreOf(finding) > 0)
      .toSorted(byWorth);
  }

  /** Reads the rows of all lists place by place; true when no later row can be among the best. */
  #addPages(pages: WordedRow[][]): boolean {
    for (const rows of pages) {
      this.pagesRead += Math.ceil(rows.length / this.#pageSize);
      this.scanned += rows.length;
      for (const row of rows) if (this.#findings.has(keyOf(row))) this.#readRow(row);
      this.#readNamed(rows);
    }
    const length = Math.max(0, ...pages.map((rows) => rows.length));
    for (let index = 0; index < length; index++) {
      const next = pages.flatMap((rows) => rows[index] ?? []);
      if (this.#hasEnoughAbove(Math.min(...next.map(({ place }) => place)))) {
        for (const rows of pages) this.#readWithEveryTerm(rows);
        return true;
      }
      for (const row of next) {
        // Most rows without enough words are told by the index alone.
        const hasWords = countHits(this.#search.terms, row.words()) >= this.#minHits;
        const finding = hasWords && this.#readRow(row);
        if (finding === false || finding?.textRank === null) this.rules.add("term_coverage");
      }
    }
    return false;
  }

  /** Reads the named nodes that match the words best, which come before all others. */
  #readNamed(rows: readonly WordedRow[]): void {
    let best = 0;
    for (const row of rows) {
      const isNamed = row.kind === "node" && this.#named.has(row.memoryId);
      if (isNamed && this.#readRow(row)?.hasEveryTerm && ++best >= this.#request.limit) return;
    }
  }

  /** Rows with every term of the question come first whatever their score. */
  #readWithEveryTerm(rows: readonly WordedRow[]): void {
    const whole = rows.values().filter(({ words }) => this.#holdsEveryTerm(words()));
    for (const row of whole.take(this.#request.limit)) this.#readRow(row);
  }

  /** Whether more hits than wanted are better than any row of this place. */
  #hasEnoughAbove(place: number): boolean {
    let above = 0;
    for (const finding of this.#findings.values()) {
      if (finding && (finding.exact || scoreOf(finding) > worth(place))) above++;
    }
    return above > this.#request.limit;
  }

  /** Reads events until there are more than wanted; returns how many the reader gets. */
  #readDated(eventIds: readonly string[]): number {
    const lastPlace = this.#pageSize * MOST_PAGES;
    let admitted = 0;
    for (const memoryId of eventIds) {
      this.scanned++;
      const finding = this.#read({ kind: "event", memoryId });
      if (!finding) continue;
      finding.timeRank = lastPlace + ++admitted;
      // Of very many events with the words, those of this time may not have been among the best.
      if (this.#covers(finding)) finding.textRank ??= lastPlace;
      if (admitted > this.#request.limit) break;
    }
    return admitted;
  }

  #readRow(row: WordedRow): Finding | null {
    const finding = this.#read(row);
    if (finding && this.#covers(finding)) {
      finding.textRank = Math.min(row.place, finding.textRank ?? row.place);
    }
    return finding;
  }

  /** Reads a memory once, however often it is found. */
  #read({ kind, memoryId }: RecallTarget): Finding | null {
    const key = keyOf({ kind, memoryId });
    const known = this.#findings.get(key);
    if (known !== undefined) return known;
    const admission = readRecallCandidate(this.#context, this.#request, { kind, memoryId });
    let finding: Finding | null = null;
    if (admission?.allowed) {
      finding = {
        ...admission,
        key,
        exact: kind === "node" && this.#named.has(memoryId),
        isMentioned: false,
        termHits: countHits(this.#search.terms, admission.visibleText),
        hasEveryTerm: this.#holdsEveryTerm(admission.visibleText),
        textRank: null,
        semanticRank: null,
        timeRank: null,
        nearClaims: new Set(),
      };
    } else if (admission) {
      this.rules.add(admission.rule);
    }
    this.#findings.set(key, finding);
    return finding;
  }

  #covers({ termHits }: Finding): boolean {
    return termHits >= this.#minHits;
  }

  #holdsEveryTerm(text: string): boolean {
    const { ownTerms } = this.#search;
    return ownTerms.length > 0 && holdsAll(ownTerms, text);
  }
}

function keyOf({ kind, memoryId }: RecallTarget): string {
  return `${kind}:${memoryId}`;
}
