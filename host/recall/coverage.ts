import type { HitContext } from "#access";
import type { MemoryHit, RecallMeta } from "#memory-tools";
import type { Findings } from "./findings.ts";
import type { RecallRequest, SemanticRecallResult } from "./request.ts";

type Answer = {
  findings: Findings;
  hits: readonly MemoryHit[];
  semantic: SemanticRecallResult | null | undefined;
};

/** How much was looked at, so that nobody takes an answer for all there is. */
export function coverageOf(
  context: HitContext,
  { filters }: RecallRequest,
  { findings, hits, semantic }: Answer,
): RecallMeta["coverage"] {
  const { store, sessionSourceIds, external, allowSoftOnly, includeCurrentSession } = context;
  const { unfinished, partialTables } = store.runs.coverage({
    sourceIds: filters?.sourceIds,
    except: includeCurrentSession ? [] : [...sessionSourceIds],
    withoutSensitive: external === true && !allowSoftOnly,
  });
  return {
    ...(external ? handedOut(findings, hits) : lookedAt(findings)),
    unfinishedSourcesInScope: unfinished,
    partialTablesInScope: partialTables,
    semantic: semantic?.searched ?? false,
    ...(semantic && { semanticStatus: semantic.status }),
  };
}

function lookedAt({ scanned, pagesRead, isExhausted, rules }: Findings) {
  return {
    candidatesScanned: scanned,
    pagesRead,
    scanBudgetExhausted: isExhausted,
    policyApplied: [...rules].toSorted(),
  };
}

/** An outside tool could tell from any other figure that something is withheld from it. */
function handedOut({ rules }: Findings, hits: readonly MemoryHit[]) {
  return {
    candidatesScanned: hits.length,
    pagesRead: Math.min(hits.length, 1),
    scanBudgetExhausted: false,
    policyApplied: ["not_user_stance"].filter((rule) => rules.has(rule)),
  };
}
