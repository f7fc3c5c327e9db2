import { setImmediate } from "node:timers/promises";
import { buildEventHit, type HitContext, type MemberRef } from "#access";
import {
  fingerprintOf,
  sha256,
  type MemoryEventRecord,
  type NodeRecord,
  type SqliteStoreImpl,
} from "#store";
import { shorten } from "#text";
import { opinionStateOf, type Scope } from "#vocabulary";
import { participantOf, type Participant } from "./participant.ts";
import { gateContext } from "./read-context.ts";

/** What a topic consists of: facts, opinions by their holder, and the user's own events. */
export type Composition = "fact" | "self" | "other" | "unassigned" | "memory";

/** A node or an event whose text is compared with others to find topics. */
export type SemanticMember = {
  ref: MemberRef;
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

type Claim = Pick<
  Participant["claims"][number],
  "contribId" | "description" | "evidenceIds" | "sourceId"
>;

/** Names the rules by which members are chosen; another text outdates every stored topic and vector. */
const POLICY = "background-v9.11";
const MOST_CHARS = 8192;

export function memberKey({ kind, id }: MemberRef): string {
  return `${kind}:${id}`;
}

const MOST_NODES = 20_000;
/** How long the event loop may be held at a time, in milliseconds. */
const HOLD = 10;

/**
 * Knowledge, opinions and the user's own events as far as topics may use them; or the topics themselves.
 * It takes seconds in a large library and lets others work meanwhile: what it returns holds only if the
 * library's revision is still the same.
 */
export async function readSemanticMembers(
  store: SqliteStoreImpl,
  now?: string,
  topicsOnly = false,
): Promise<SemanticMember[]> {
  const context = gateContext(store, now);
  const assetClass = topicsOnly ? (["nav"] as const) : (["knowledge", "cognition"] as const);
  const nodeIds = store.graph.listNodeIds({ assetClass, limit: MOST_NODES });
  const eventIds = topicsOnly ? [] : store.memory.ownEventIds();
  const refs: MemberRef[] = [
    ...eventIds.toSorted().map((id) => ({ kind: "event" as const, id })),
    ...nodeIds.toSorted().map((id) => ({ kind: "node" as const, id })),
  ];
  const members: SemanticMember[] = [];
  let resumed = performance.now();
  for (const ref of refs) {
    const member = readMember(context, ref);
    if (member) members.push(member);
    if (performance.now() - resumed < HOLD) continue;
    await setImmediate();
    resumed = performance.now();
  }
  return members;
}

function readMember(context: HitContext, { kind, id }: MemberRef): SemanticMember | null {
  if (kind === "event") {
    const event = context.store.memory.get(id);
    return event && eventMember(context, event);
  }
  const node = context.store.graph.getNode(id);
  return node && nodeMember(context, node);
}

/** Changes when a member comes, goes, says something else or is for other readers. */
export function semanticTopicFingerprint(members: readonly SemanticMember[]): string {
  const parts = members.map(({ ref, contentVersion, policyVersion }) => [
    { kind: ref.kind, id: ref.id },
    contentVersion,
    policyVersion,
  ]);
  return sha256(JSON.stringify(parts));
}

function nodeMember(context: HitContext, node: NodeRecord): SemanticMember | null {
  const participant = participantOf(context, node);
  if (!participant) return null;
  const { nodeId, name, revision, fingerprint, claims } = participant;
  const lines = [name, ...claims.map(({ description }) => description)];
  return {
    ref: { kind: "node", id: nodeId },
    name,
    text: shorten(lines.join("\n"), MOST_CHARS),
    contentVersion: fingerprintOf([revision, fingerprint]),
    composition: compositionOf(participant),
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

function compositionOf({ assetClass, kind, claims }: Participant): Composition {
  if (assetClass !== "cognition") return "fact";
  const states = claims.map((claim) => opinionStateOf({ assetClass, kind, ...claim }));
  if (states.includes("self")) return "self";
  return states.includes("other") ? "other" : "unassigned";
}
