import { buildNodeHit, type HitContext } from "#access";
import { callPolicyForText } from "#memory";
import { isNoiseAlone, type DictionaryEntry, type NodeRecord } from "#store";
import { normalizeName } from "#text";
import { isNameable } from "./nameable.ts";

/** What the user's own words in a question stand for. */
export type Expansion = {
  /** More words to search for. */
  extra: string[];
  /** Nodes that the question asks about and nothing else. */
  named: string[];
  /** Nodes that it may mean: "Will the bakery be open?" doesn't ask for Will. */
  meant: string[];
  notes: string[];
};

const MOST_ENTRIES = 500;

/** Finds the confirmed words of the user's dictionary in a question. */
export function expandByDictionary(context: HitContext, query: string): Expansion {
  const { store } = context;
  const asked = query.toLowerCase();
  const expansion: Expansion = { extra: [], named: [], meant: [], notes: [] };
  for (const entry of store.dictionary.listConfirmed(MOST_ENTRIES)) {
    const { term, aliases, targetNodeId } = entry;
    const word = [term, ...aliases].find((form) => isMentioned(form, asked));
    if (!targetNodeId || !word) continue;
    const node = store.graph.getNode(targetNodeId);
    if (!mayExpand(context, entry, node)) continue;
    const meaning = node?.name ?? targetNodeId;
    if (normalizeName(meaning) === normalizeName(term)) continue;
    expansion.extra.push(meaning, ...(node?.aliases ?? []));
    const isAll = isNoiseAlone(asked.replace(word.trim().toLowerCase(), " "));
    if (node) expansion[isAll ? "named" : "meant"].push(node.nodeId);
    expansion.notes.push(`词典:${term} → ${meaning}`);
  }
  return expansion;
}

/** A word in letters must stand by itself; in Chinese, words have no borders. */
function isMentioned(writtenForm: string, asked: string): boolean {
  const form = writtenForm.trim().toLowerCase();
  if (!form) return false;
  const isWord = /^[ -~]+$/.test(form);
  for (let at = asked.indexOf(form); at >= 0; at = asked.indexOf(form, at + 1)) {
    const around = (asked[at - 1] ?? "") + (asked[at + form.length] ?? "");
    if (!isWord || !/[a-z0-9]/.test(around)) return true;
  }
  return false;
}

/** The note names what the word stands for, so the reader must be allowed to know it. */
function mayExpand(context: HitContext, entry: DictionaryEntry, node: NodeRecord | null): boolean {
  const { allowSoftOnly, external } = context;
  if (external) {
    if (!node || !buildNodeHit(context, node).allowed) return false;
    return allowSoftOnly || callPolicyForText(entry.term) === "normal";
  }
  return !node || isNameable(node, context);
}
