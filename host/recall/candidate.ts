import {
  buildChunkHit,
  buildEventHit,
  buildNodeHit,
  headed,
  type EventReading,
  type HitAdmission,
  type HitContext,
  type NodeReading,
} from "#access";
import type { ClaimView, EventHit, MemoryHit, NodeHit, RecallFilters } from "#memory-tools";
import type { Scope } from "#vocabulary";
import { happenedOrDueWithin, occurredWithin } from "./occurred-within.ts";
import type { RecallRequest, RecallTarget } from "./request.ts";

type AdmittedMemory = Extract<HitAdmission<NodeReading | EventReading>, { allowed: true }>;

/**
 * What this reader gets of one memory or passage for this request. Null when the request doesn't ask
 * for it; a refusal when the reader may not see it.
 */
export function readRecallCandidate(
  context: HitContext,
  request: RecallRequest,
  { kind, memoryId }: RecallTarget,
): HitAdmission | null {
  if (!isAskedFor(kind, request)) return null;
  if (kind === "chunk") return readChunk(context, request, memoryId);
  return kind === "node"
    ? readNode(context, request, memoryId)
    : readEvent(context, request, memoryId);
}

const SCOPE_OF = { node: "assets", event: "events", chunk: "verbatim" } as const;

/** Whether the request wants memories of this kind at all. The user's views stand in nodes only. */
export function isAskedFor(
  kind: RecallTarget["kind"],
  { scope, purpose }: Pick<RecallRequest, "scope" | "purpose">,
): boolean {
  if (kind !== "node" && purpose === "user_view") return false;
  return scope === "all" || scope === SCOPE_OF[kind];
}

function readChunk(
  context: HitContext,
  { filters = {} }: RecallRequest,
  chunkId: string,
): HitAdmission | null {
  const { store } = context;
  const chunk = store.chunks.get(chunkId);
  if (!chunk) return null;
  const source = store.sources.get(chunk.sourceId ?? "");
  if (source && source.contentVersion !== chunk.contentVersion) return null;
  const { speaker } = chunk.anchor;
  if (
    !isAmong(filters.sourceIds, chunk.sourceId) ||
    !isInScope(filters, source?.scope) ||
    !isAmong(filters.speakers, speaker) ||
    !occurredWithin(null, filters)
  ) {
    return null;
  }
  const run = source && store.runs.latestRun(source.sourceId);
  return buildChunkHit(context, chunk, source, run?.status ?? null);
}

function readNode(
  context: HitContext,
  { filters = {} }: RecallRequest,
  nodeId: string,
): HitAdmission | null {
  const node = context.store.graph.getNode(nodeId);
  if (!node || !isInScope(filters, { ...node.scope, domain: node.domain })) return null;
  const admission = buildNodeHit(context, node);
  return admission.allowed ? withClaimsAskedFor(admission, filters) : admission;
}

function readEvent(
  context: HitContext,
  { filters = {} }: RecallRequest,
  eventId: string,
): HitAdmission | null {
  const event = context.store.memory.get(eventId);
  if (!event || !happenedOrDueWithin(event, filters)) return null;
  const isInProject =
    isAmong(filters.projects, event.projectId) || isAmong(filters.projects, event.scope.project);
  if (!isInProject || !isAmong(filters.domains, event.scope.domain)) return null;
  const admission = buildEventHit(context, event);
  return admission.allowed ? withClaimsAskedFor(admission, filters) : admission;
}

function isInScope({ domains, projects }: RecallFilters, scope: Partial<Scope> | undefined) {
  return isAmong(domains, scope?.domain) && isAmong(projects, scope?.project);
}

/** An empty filter lets everything through. */
function isAmong(wanted: readonly string[] | undefined, value: string | null | undefined): boolean {
  return !wanted?.length || (typeof value === "string" && wanted.includes(value));
}

/** The hit with only those claims that the filters ask for; null when none is left. */
function withClaimsAskedFor(admission: AdmittedMemory, filters: RecallFilters) {
  const { hit, tags } = admission;
  const claims = hit.claims.filter(
    ({ sourceId, assertedName, occurredAt }) =>
      isAmong(filters.sourceIds, sourceId) &&
      isAmong(filters.speakers, assertedName) &&
      (hit.type === "event" || occurredWithin(occurredAt, filters)),
  );
  if (claims.length === 0) return null;
  // A topic's text is made of its members' names too, and nobody's own statement.
  const isWhole = claims.length === hit.claims.length;
  if (isWhole && hit.type === "node" && hit.assetClass === "nav") return admission;
  if (isWhole && hit.type === "event") return admission;
  const names = hit.type === "node" ? [hit.name, ...hit.aliases] : [hit.title];
  const visibleText = [...names, describe(claims)].join(" ");
  return { allowed: true as const, hit: withClaims(hit, claims), tags, visibleText };
}

/** The hit as if these were all its claims. */
export function withClaims(hit: NodeHit, claims: ClaimView[]): NodeHit;
export function withClaims(hit: EventHit, claims: ClaimView[]): EventHit;
export function withClaims(hit: NodeHit | EventHit, claims: ClaimView[]): NodeHit | EventHit;
export function withClaims(hit: NodeHit | EventHit, claims: ClaimView[]): NodeHit | EventHit {
  const told = standingFirst(hit, claims);
  const standing = told.filter((claim) => !isGivenUp(hit, claim));
  const description = describe(standing.length > 0 ? standing : told);
  const { assertedBy, assertedName, assertedEntityId, attributionBasis, stance } = told[0]!;
  const { opinionState } = told[0]!;
  const cited = new Set(claims.flatMap(({ evidenceIds }) => evidenceIds));
  const shared = {
    text: headed(hit.type === "node" ? hit.name : hit.title, [description]),
    assertedBy,
    assertedName,
    assertedEntityId,
    attributionBasis,
    stance,
    claims,
    evidence: hit.evidence.filter(({ evidenceId }) => cited.has(evidenceId)),
  };
  return hit.type === "node"
    ? { ...hit, ...shared, description, opinionState }
    : { ...hit, ...shared };
}

/** Whether the user has corrected a claim or changed their mind. An event's claim ends with the event, and still holds. */
export function isGivenUp({ type }: Pick<MemoryHit, "type">, { validTo }: ClaimView): boolean {
  return type === "node" && Boolean(validTo);
}

/** The claims of a hit in the order in which they are read out: what was given up comes last. */
export function standingFirst(hit: NodeHit | EventHit, claims: readonly ClaimView[]): ClaimView[] {
  return claims.toSorted((a, b) => Number(isGivenUp(hit, a)) - Number(isGivenUp(hit, b)));
}

function describe(claims: readonly ClaimView[]): string {
  return [...new Set(claims.map(({ description }) => description).filter(Boolean))].join("\n");
}
