import { hitContext } from "#access";
import type { MemoryHit, RecallFilters, RecallMeta } from "#memory-tools";
import { minHitsRequired, tokenizeQuery } from "#store";
import { normalizeName } from "#text";
import { leftOutNote, withClosestClaims } from "./closest-claims.ts";
import { renderContext } from "./context-text.ts";
import { coverageOf } from "./coverage.ts";
import { expandByDictionary } from "./dictionary-expansion.ts";
import { Findings, type Finding } from "./findings.ts";
import { namedInQuestion } from "./named-in-question.ts";
import { datesNote, notesFor, semanticNote } from "./notes.ts";
import { askedTime } from "./occurred-within.ts";
import type { RecallEnvironment, RecallRequest, SemanticRecallResult } from "./request.ts";
import { visibleTerms } from "./visible-terms.ts";

export type RecallResult = {
  hits: MemoryHit[];
  meta: RecallMeta;
  /** The hits as a text for a model, when the request asks for one. */
  context: string | null;
  /** The labels of each hit by its type and id: "node:" and so on. */
  tags: Map<string, string[]>;
};

/**
 * Answers a question from the whole library: by names, the user's own words, full text, the time that is
 * asked about and, where the caller looked for them, memories of a similar meaning. It also tells how much
 * it looked at.
 */
export function runRecall(
  environment: RecallEnvironment,
  request: RecallRequest,
  semantic?: SemanticRecallResult | null,
): RecallResult {
  const { query, purpose, scope, format, filters = {} } = request;
  const time = askedTime(filters);
  const context = hitContext(environment, purpose, request.includeCurrentSession);
  const { store } = context;
  const dictionary = expandByDictionary(context, query);
  const terms = tokenizeQuery([query, ...dictionary.extra].join(" "));
  const ownTerms = tokenizeQuery(query);
  const minHits = minHitsRequired(ownTerms.length);

  const searched = visibleTerms(environment, request, terms);
  const findings = new Findings(context, request, { terms, ownTerms, searched, minHits });
  findings.addNamed(store.search.exactNodes(normalizeName(query)), dictionary.nodeIds);
  findings.addMentioned(namedInQuestion(store, query));
  if (semantic) findings.addSimilar(semantic.candidates);
  findings.addWorded();
  if (time) findings.addDated(time);

  const ranked = findings.ranked();
  const best = ranked.slice(0, request.limit).map((finding) => {
    const hit = withClosestClaims(finding.hit, { terms, nearClaims: finding.nearClaims });
    return { ...finding, hit, leftOut: leftOutNote(finding.hit, hit) };
  });
  const picked = withinBudget(best, request.budgetChars);
  const cut = picked.length < ranked.length ? "truncated" : "ok";
  const hits = picked.map(({ hit }) => hit);
  const status = ranked.length === 0 ? "empty" : cut;
  const coverage = coverageOf(context, request, { findings, hits, semantic });
  const meta: RecallMeta = {
    purpose,
    scope,
    filtersApplied: filtersApplied(filters),
    libraryId: store.libraryId,
    revision: context.revision,
    status,
    coverage,
    notes: [
      ...dictionary.notes,
      ...notesFor(status, coverage.unfinishedSourcesInScope, terms.length),
      ...picked.flatMap(({ leftOut }) => leftOut),
      ...(semantic ? semanticNote(semantic.status) : []),
      ...datesNote(store, hits),
    ],
  };
  const tags = new Map(picked.map((finding) => [finding.key, finding.tags]));
  const text = format === "context" ? renderContext(query, hits, tags, meta) : null;
  return { hits, meta, context: text, tags };
}

/** The first findings whose texts fit together; the very first always. */
function withinBudget<Found extends Pick<Finding, "hit">>(
  findings: Found[],
  budget = Infinity,
): Found[] {
  let length = 0;
  const end = findings.findIndex(({ hit }, index) => {
    length += hit.text.length;
    return index > 0 && length > budget;
  });
  return end < 0 ? findings : findings.slice(0, end);
}

function filtersApplied(filters: RecallFilters): RecallMeta["filtersApplied"] {
  const { occurredFrom, occurredTo } = filters;
  const lists = ["sourceIds", "domains", "projects", "speakers"] as const;
  return [
    ...lists.filter((name) => filters[name]?.length),
    ...(occurredFrom || occurredTo ? (["occurred"] as const) : []),
  ];
}
