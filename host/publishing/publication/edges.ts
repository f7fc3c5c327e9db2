import { normalizeScope } from "#vocabulary";
import type { StagedEdge } from "../staging/staged-window.ts";
import { blankToNull } from "./saying.ts";
import type { WindowPublication } from "./window-publication.ts";

/** Publishes the relations between nodes, without those that lack an end or join a node to itself. */
export function publishEdges(window: WindowPublication): void {
  const { run, outcome } = window;
  for (const { change, quotes, evidenceLevel, callPolicy } of window.staged.edges) {
    const localId = localIdOf(change);
    const fromNodeId = run.nodeOf(change.from);
    const toNodeId = run.nodeOf(change.to);
    if (!fromNodeId || !toNodeId || fromNodeId === toNodeId || window.boundTo(localId)) continue;

    const { relation } = change;
    const scope = normalizeScope(change.scope)!;
    const edgeId = run.store.graph.edgeIdFor({ fromNodeId, toNodeId, relation, scope });
    const saying = {
      fromNodeId,
      toNodeId,
      relation,
      scope,
      validFrom: blankToNull(change.validFrom),
      validTo: blankToNull(change.validTo),
      weight: change.weight ?? null,
      ...(change.evidenceLevel && { claimedEvidenceLevel: change.evidenceLevel }),
      evidenceLevel: evidenceLevel ?? "ambiguous",
    };
    const edge = window.contribute("edge", edgeId, saying, quotes);
    window.bind(localId, edge);
    window.tighten(edge, callPolicy);
    outcome.edgeIds.push(edgeId);
  }
}

/** One relation may hold in several scopes, and each of them counts. */
function localIdOf({ from, to, relation, scope }: StagedEdge["change"]): string {
  return `edge:${from}>${to}:${relation}${scope ? JSON.stringify(scope) : ""}`;
}
