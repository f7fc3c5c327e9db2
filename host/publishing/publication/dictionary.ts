import type { DictionaryDraft } from "#model-results";
import { shortHash, type DictionaryCandidate, type DictionaryEntry, type NodeRecord } from "#store";
import { normalizeName } from "#text";
import { EntityKind, type DictionaryReferentKind } from "#vocabulary";
import { union } from "./saying.ts";
import type { WindowPublication } from "./window-publication.ts";

const MOST_CANDIDATES = 3;

/** Asks the user about the words whose meaning neither the dictionary nor an entity's name tells. */
export function proposeWords(window: WindowPublication): void {
  const { dictionary } = window.run.store;
  for (const draft of window.staged.dictionary) {
    const target = entityFor(window, draft.targetRef, draft.referentKind);
    if (isKnown(window, draft, target)) continue;

    const { term, entryType, scopeDomain } = draft;
    const targetNodeId = target?.nodeId ?? null;
    const waiting = dictionary
      .listPendingByTerm(term, entryType)
      .find((entry) => entry.targetNodeId === targetNodeId);
    const entryId = waiting?.entryId ?? `dict_${shortHash(`${term}|${scopeDomain}|${entryType}`)}`;
    const stored = waiting ?? dictionary.get(entryId);
    const written = dictionary.upsert({
      entryId,
      term,
      scopeDomain,
      targetNodeId,
      entryType,
      ...(draft.referentKind && { referentKind: draft.referentKind }),
      exampleSpan: draft.exampleSpan,
      candidates: candidatesOf(window, draft, target, stored),
      confirmedFrom: window.run.run.sourceId,
      voiceprintRef: null,
      version: 1,
      status: "pending",
      createdAt: window.at,
      updatedAt: window.at,
    });
    // The store returns another id when it already has an entry for the word.
    if (!stored && written === entryId) window.outcome.dictionaryPending += 1;
  }
}

/** Whether there is nothing to ask: the word is a name already, or the user has said what it means. */
function isKnown(
  { run: { store } }: WindowPublication,
  { term, referentKind }: DictionaryDraft,
  target: NodeRecord | null,
): boolean {
  const word = normalizeName(term);
  if (target && normalizeName(target.name) === word) return true;
  const isName = EntityKind.some(
    (kind) => isOfKind(kind, referentKind) && store.graph.names.called([word], kind, 1).length > 0,
  );
  return isName || store.dictionary.lookup(term).length > 0;
}

function isOfKind(kind: string, wanted: DictionaryReferentKind | undefined): boolean {
  return !wanted || wanted === "unknown" || kind === wanted;
}

/** The entity that a reference means, if it can be what the word stands for. */
function entityFor(
  { run }: WindowPublication,
  reference: string | undefined,
  referentKind: DictionaryReferentKind | undefined,
): NodeRecord | null {
  const entityId = run.entityOf(reference);
  const entity = entityId && run.store.graph.getNode(entityId);
  return entity && isOfKind(entity.kind, referentKind) ? entity : null;
}

type Meaning = { entity: NodeRecord | null; label: string; reason: string };

/** What the user is offered: the target first, then the model's other meanings, each once. */
function candidatesOf(
  window: WindowPublication,
  draft: DictionaryDraft,
  target: NodeRecord | null,
  stored: DictionaryEntry | null,
): DictionaryCandidate[] {
  const meanings = draft.candidates.flatMap((candidate) => {
    return meaningOf(window, candidate, draft.referentKind) ?? [];
  });
  if (target) {
    const reason = meanings.find(({ entity }) => entity?.nodeId === target.nodeId)?.reason ?? "";
    meanings.unshift({ entity: target, label: "", reason });
  }
  const candidates = new Map<string, DictionaryCandidate>();
  for (const { entity, label, reason } of meanings) {
    const candidate = {
      label: entity?.name ?? label.trim(),
      nodeId: entity?.nodeId ?? null,
      reason: reason.trim(),
    };
    const key = candidateKey(candidate);
    if (!candidate.label || candidates.has(key)) continue;
    const known = stored?.candidates.find((each) => candidateKey(each) === key);
    // Without sources of its own, a candidate belongs to the record in which the word was met.
    const sources = known ? (known.sourceIds ?? [stored?.confirmedFrom]) : [];
    const sourceIds = union(sources, [window.run.run.sourceId]).filter((id) => id != null);
    candidates.set(key, { ...candidate, sourceIds });
  }
  return [...candidates.values()].slice(0, MOST_CANDIDATES);
}

/** Null when the reference leads to something that the word can't stand for. */
function meaningOf(
  window: WindowPublication,
  { label, reason, targetRef }: DictionaryDraft["candidates"][number],
  referentKind: DictionaryReferentKind | undefined,
): Meaning | null {
  const { run } = window;
  const entity = entityFor(window, targetRef, referentKind);
  const nodeId = entity ? null : run.nodeOf(targetRef);
  // The word can't mean an entity of another kind, and a label that only repeats a statement's name explains
  // nothing.
  const isMisled =
    nodeId !== null &&
    (run.entityOf(nodeId) !== null || normalizeName(run.nameOf(nodeId)) === normalizeName(label));
  return isMisled ? null : { entity, label, reason };
}

/** Tells the meanings of a word apart: by their node, or else by their text. */
export function candidateKey({ nodeId, label }: DictionaryCandidate): string {
  return nodeId ?? `t:${normalizeName(label)}`;
}
