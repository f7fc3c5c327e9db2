import { buildEventHit, readInBulk, visibleClaims, type HitContext, type MemberRef } from "#access";
import {
  fingerprintOf,
  type MemoryEventRecord,
  type NodeRecord,
  type SqliteStoreImpl,
} from "#store";
import { shorten } from "#text";
import { isContent, opinionStateOf, type Scope } from "#vocabulary";
import { hash } from "./hash.ts";
import { idsOf, nodeRef } from "./member-refs.ts";
import { participantOf, type Participant } from "./participant.ts";
import { gateContext } from "./read-context.ts";

/** What a topic consists of: facts, opinions by their holder, and the user's own events. */
export type Composition = "fact" | "self" | "other" | "unassigned" | "memory";

/** A node or an event whose text is compared with others to find topics. */
export type SemanticMember = {
  ref: MemberRef;
  isTopic: boolean;
  name: string;
  text: string;
  /** What the text was made from, and who may read it: a change of either outdates what was computed. */
  contentVersion: string;
  policyVersion: string;
  contribIds: string[];
  evidenceIds: string[];
  sourceIds: string[];
  composition: Composition;
  /** Members that must not be generalised only go with others of the same project and domain. */
  scopeKey: string;
};

/** What shown topics need of a member: none of its texts. */
export type MemberOutline = Pick<SemanticMember, "ref" | "isTopic" | "sourceIds" | "composition">;

type Claim = Pick<
  Participant["claims"][number],
  "contribId" | "description" | "evidenceIds" | "sourceId"
>;

/** Names the rules by which members are chosen; another text outdates every stored topic and vector. */
const POLICY = "background-v9.11";
const MOST_CHARS = 8192;

/** How many of the newest nodes are grouped; the store has the same bound for events. */
const MOST_NODES = 20_000;

/**
 * Knowledge, opinions and the user's own events as far as topics may use them; or the topics themselves.
 * It takes seconds in a large library, so it belongs into a reading thread.
 */
export function readSemanticMembers(
  store: SqliteStoreImpl,
  now?: string,
  topicsOnly = false,
): SemanticMember[] {
  return readMembers(gateContext(store, now), newestMemberRefs(store, topicsOnly));
}

/** The newest memories that could be members, readable or not, in the order of their keys. */
export function newestMemberRefs(store: SqliteStoreImpl, topicsOnly = false): MemberRef[] {
  const assetClass = topicsOnly ? (["nav"] as const) : (["knowledge", "cognition"] as const);
  const nodeIds = store.graph.listNodeIds({ assetClass, limit: MOST_NODES });
  const eventIds = topicsOnly ? [] : store.memory.ownEventIds();
  return [
    ...eventIds.toSorted().map((id) => ({ kind: "event" as const, id })),
    ...nodeIds.toSorted().map((id) => ({ kind: "node" as const, id })),
  ];
}

/** Those of the memories that are readable and can be members: the events, then the nodes. */
export function readMembers(context: HitContext, refs: readonly MemberRef[]): SemanticMember[] {
  return [
    ...readInBulk(context, "event", idsOf(refs, "event")).map((row) => eventMember(context, row)),
    ...readInBulk(context, "node", idsOf(refs)).map((row) => nodeMember(context, row)),
  ].filter((member) => member !== null);
}

/** The same members at half the cost, for who only looks at the topics. */
export function outlineMembers(context: HitContext, refs: readonly MemberRef[]): MemberOutline[] {
  return [
    ...readInBulk(context, "event", idsOf(refs, "event"), false).map((row) =>
      outlineOf(context, { kind: "event", id: row.eventId }, row),
    ),
    ...readInBulk(context, "node", idsOf(refs), false)
      .filter((row) => row.assetClass === "nav" || isContent(row))
      .map((row) => outlineOf(context, nodeRef(row.nodeId), row)),
  ].filter((member) => member !== null);
}

function outlineOf(
  context: HitContext,
  ref: MemberRef,
  row: NodeRecord | MemoryEventRecord,
): MemberOutline | null {
  const claims = visibleClaims(context, row);
  if (claims.length === 0) return null;
  return {
    ref,
    isTopic: "nodeId" in row && row.assetClass === "nav",
    sourceIds: [...new Set(claims.flatMap(({ sourceId }) => sourceId ?? []))],
    composition: "nodeId" in row ? compositionOf(row, claims) : "memory",
  };
}

/** How many records stand behind the members. */
export function sourceCountOf(members: readonly MemberOutline[]): number {
  return new Set(members.flatMap(({ sourceIds }) => sourceIds)).size;
}

/** Changes when a member comes, goes, says something else or is for other readers. */
export function semanticTopicFingerprint(members: readonly SemanticMember[]): string {
  const parts = members.map(({ ref, contentVersion, policyVersion }) => [
    { kind: ref.kind, id: ref.id },
    contentVersion,
    policyVersion,
  ]);
  return hash(parts);
}

function nodeMember(context: HitContext, node: NodeRecord): SemanticMember | null {
  const isTopic = node.assetClass === "nav";
  const participant = isTopic || isContent(node) ? participantOf(context, node) : null;
  if (!participant) return null;
  const { nodeId, name, revision, fingerprint, claims } = participant;
  const lines = [name, ...claims.map(({ description }) => description)];
  return {
    ref: { kind: "node", id: nodeId },
    isTopic,
    name,
    text: shorten(lines.join("\n"), MOST_CHARS),
    contentVersion: fingerprintOf([revision, fingerprint]),
    composition: compositionOf(participant, claims),
    ...restrictions(node, claims),
  };
}

function eventMember(context: HitContext, event: MemoryEventRecord): SemanticMember | null {
  const admission = buildEventHit(context, event);
  if (!admission.allowed) return null;
  const { claims, title } = admission.hit;
  const said = claims.map(({ contribId, description, evidenceIds }) => [
    contribId,
    description,
    evidenceIds,
  ]);
  return {
    ref: { kind: "event", id: event.eventId },
    isTopic: false,
    name: title,
    text: shorten(admission.visibleText, MOST_CHARS),
    contentVersion: fingerprintOf([event.revision, said]),
    composition: "memory",
    ...restrictions(event, claims),
  };
}

/** What decides who may read a member, and where it comes from. */
function restrictions(
  memory: Pick<NodeRecord, "callPolicy" | "visibility" | "scope">,
  claims: readonly Claim[],
): Pick<SemanticMember, "policyVersion" | "contribIds" | "evidenceIds" | "sourceIds" | "scopeKey"> {
  const { callPolicy, visibility, scope } = memory;
  const quoted = claims.map(({ contribId, evidenceIds }) => [contribId, evidenceIds]);
  return {
    policyVersion: fingerprintOf([POLICY, callPolicy, visibility, scope, quoted]),
    contribIds: claims.map(({ contribId }) => contribId),
    evidenceIds: [...new Set(claims.flatMap(({ evidenceIds }) => evidenceIds))],
    sourceIds: [...new Set(claims.flatMap(({ sourceId }) => sourceId ?? []))],
    scopeKey: scopeKeyOf(scope),
  };
}

function scopeKeyOf({ noGeneralize, project, domain }: Scope): string {
  return noGeneralize === true ? fingerprintOf([project, domain]) : "general";
}

function compositionOf(
  { assetClass, kind }: Pick<NodeRecord, "assetClass" | "kind">,
  claims: readonly Pick<Participant["claims"][number], "assertedBy" | "attributionBasis">[],
): Composition {
  if (assetClass !== "cognition") return "fact";
  const states = claims.map(({ assertedBy, attributionBasis }) =>
    opinionStateOf({ assetClass, kind, assertedBy, attributionBasis }),
  );
  if (states.includes("self")) return "self";
  return states.includes("other") ? "other" : "unassigned";
}
