import type { DictionaryDecision } from "#model-results";
import { candidateKey } from "#publishing";
import {
  nowIso,
  type DictionaryCandidate,
  type DictionaryEntry,
  type NodeRecord,
  type SqliteStoreImpl,
} from "#store";
import { normalizeName } from "#text";
import { EntityKind, type DictionaryReferentKind } from "#vocabulary";
import { mergeCandidates, type TermGroup } from "./term-groups.ts";

const CANDIDATES_KEPT = 3;

/** The one question that a word's entries become; it stands in place of the first of them. */
export function rewrittenEntry(
  store: SqliteStoreImpl,
  group: TermGroup,
  decision: DictionaryDecision | undefined,
  newAliases: readonly string[],
): DictionaryEntry {
  const { rows, term } = group;
  const primary = rows[0]!;
  const referentKind = decision ? (decision.referentKind ?? "unknown") : commonKind(rows);
  const target = targetOf(store, group, decision, referentKind);
  return {
    ...primary,
    entryType: decision?.entryType ?? primary.entryType,
    referentKind,
    targetNodeId: target?.nodeId ?? null,
    scopeDomain: firstText([decision?.scopeDomain, ...rows.map((row) => row.scopeDomain)]),
    exampleSpan: firstText(rows.map((row) => row.exampleSpan)),
    aliases: distinctNames([...rows.flatMap((row) => row.aliases), ...newAliases], term),
    candidates: candidatesOf(store, group, decision, referentKind, target),
    updatedAt: nowIso(),
  };
}

function commonKind(rows: readonly DictionaryEntry[]): DictionaryReferentKind {
  const kinds = new Set(rows.map(({ referentKind }) => referentKind));
  const [kind] = kinds;
  return kinds.size === 1 && kind ? kind : "unknown";
}

function firstText(texts: readonly (string | undefined)[]): string {
  return texts.map((text) => text?.trim()).find(Boolean) ?? "";
}

/** Other ways to write a term, each once. */
export function distinctNames(names: readonly string[], term: string): string[] {
  const taken = new Set(["", normalizeName(term)]);
  return names
    .map((name) => name.trim())
    .filter((name) => {
      const form = normalizeName(name);
      const isNew = !taken.has(form);
      taken.add(form);
      return isNew;
    });
}

/** Whether the word can stand for the node. */
function fits(node: NodeRecord | null, kind: DictionaryReferentKind): node is NodeRecord {
  return node?.assetClass === "entity" && (kind === "unknown" || node.kind === kind);
}

function targetOf(
  store: SqliteStoreImpl,
  group: TermGroup,
  decision: DictionaryDecision | undefined,
  kind: DictionaryReferentKind,
): NodeRecord | null {
  const wanted = resolveTarget(store, group, decision?.targetRef);
  if (fits(wanted, kind)) return wanted;
  // A list of meanings without a target says that none of them is certain.
  if (decision?.candidates && !decision.targetRef?.trim()) return null;
  const known = group.rows.map(({ targetNodeId }) => nodeOf(store, targetNodeId));
  return known.find((node) => fits(node, kind)) ?? null;
}

function nodeOf(store: SqliteStoreImpl, nodeId: string | null): NodeRecord | null {
  return nodeId ? store.graph.getNode(nodeId) : null;
}

/** The node that a model means by a name or an id: a target of the word first, then any entity. */
function resolveTarget(
  store: SqliteStoreImpl,
  { rows }: TermGroup,
  ref: string | undefined,
): NodeRecord | null {
  const wanted = ref?.trim();
  if (!wanted) return null;
  const name = normalizeName(wanted);
  const own = rows
    .map(({ targetNodeId }) => nodeOf(store, targetNodeId))
    .find((node) => node && (node.nodeId === wanted || normalizeName(node.name) === name));
  if (own) return own;
  const named = EntityKind.flatMap((kind) => store.graph.names.called([name], kind, 1));
  const [first] = named.toSorted((a, b) => (a.name < b.name ? -1 : 1));
  return store.graph.getNode(first?.nodeId ?? wanted);
}

/** At most three meanings for the user to choose from, the target first. */
function candidatesOf(
  store: SqliteStoreImpl,
  group: TermGroup,
  decision: DictionaryDecision | undefined,
  kind: DictionaryReferentKind,
  target: NodeRecord | null,
): DictionaryCandidate[] {
  const known = new Map(mergeCandidates(group.rows).map((each) => [candidateKey(each), each]));
  const offered: DictionaryCandidate[] = decision?.candidates?.flatMap(
    ({ label, targetRef, reason }) => {
      const nodeId = resolveTarget(store, group, targetRef)?.nodeId ?? null;
      return !nodeId && targetRef && isSaying(store, targetRef, label)
        ? []
        : { label, nodeId, reason };
    },
  ) ?? [...known.values()];
  if (target) {
    const { nodeId, name: label } = target;
    const reason = offered.find((each) => each.nodeId === nodeId)?.reason;
    offered.unshift({ label, nodeId, reason: reason ?? known.get(nodeId)?.reason ?? "" });
  }

  const kept = new Map<string, DictionaryCandidate>();
  for (const each of offered) {
    const candidate = presentable(store, each, kind);
    if (!candidate) continue;
    const key = candidateKey(candidate);
    if (kept.has(key)) continue;
    const sourceIds = each.sourceIds ?? known.get(key)?.sourceIds ?? [];
    kept.set(key, { ...candidate, ...(sourceIds.length > 0 && { sourceIds }) });
  }
  return [...kept.values()].slice(0, CANDIDATES_KEPT);
}

/** Whether a label only repeats what a statement is called: that explains no word. */
function isSaying(store: SqliteStoreImpl, ref: string, label: string): boolean {
  const name = normalizeName(ref);
  return name === normalizeName(label) && store.search.exactNodes(name).length > 0;
}

/** The meaning as the user can choose it, or null: only an entity that fits is offered as a node. */
function presentable(
  store: SqliteStoreImpl,
  { label, nodeId, reason }: DictionaryCandidate,
  kind: DictionaryReferentKind,
): DictionaryCandidate | null {
  const name = label.trim();
  if (!nodeId) return name ? { label: name, nodeId: null, reason } : null;
  const node = store.graph.getNode(nodeId);
  if (node?.assetClass === "entity") {
    return fits(node, kind) ? { label: node.name, nodeId, reason } : null;
  }
  const explains =
    name && name !== nodeId && normalizeName(name) !== normalizeName(node?.name ?? "");
  return explains ? { label: name, nodeId: null, reason } : null;
}
