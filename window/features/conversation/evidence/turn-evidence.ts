import type { ToolItem, TranscriptItem } from "#harness";
import { listOf, isObject } from "#text";
import { hasResult, oncePerItem, resultOf, textIn, toolBaseName, type Fields } from "#window/chats";
import { i18n } from "#window/lib";
import { CUT, parseCutObject } from "./cut-json.ts";

/** The memory whose list of evidence held a reference. */
export interface EvidenceOwner {
  kind: "node" | "event";
  id: string;
}

/** One piece of evidence as a tool reported it; what it says now has to be asked again. */
export interface EvidenceRef {
  evidenceId: string;
  sourceId?: string | undefined;
  sourceTitle?: string | undefined;
  chunkId?: string | undefined;
  quote?: string | undefined;
  speakerRole?: string | undefined;
  matchStatus: string;
  kind: "quote" | "ui_action" | "inference";
  sourceDeleted: boolean;
  /** UTF-16 offsets into the text of the chunk. */
  span?: [start: number, end: number] | undefined;
  contentVersion?: number | undefined;
  owner: EvidenceOwner;
}

/** What a turn read of the memory: each record, node, event and piece of evidence once. */
export interface TurnEvidence {
  sources: Map<string, { sourceId: string; title: string }>;
  nodes: Map<string, { nodeId: string; name: string; assetClass: string }>;
  events: Map<string, { eventId: string; title: string; occurredAt?: string | undefined }>;
  refs: Map<string, EvidenceRef>;
}

const nothing = (): TurnEvidence => ({
  sources: new Map(),
  nodes: new Map(),
  events: new Map(),
  refs: new Map(),
});

/** The first of its kind stays. */
function add<Value>(
  known: Map<string, Value>,
  id: string | undefined,
  value: (id: string) => Value,
) {
  if (id && !known.has(id)) known.set(id, value(id));
}

/** A later copy counts only when it tells that the original was deleted; it then takes the first one's place. */
function addRef(refs: TurnEvidence["refs"], ref: EvidenceRef): boolean {
  const counts = !refs.has(ref.evidenceId) || ref.sourceDeleted;
  if (counts) refs.set(ref.evidenceId, ref);
  return counts;
}

function addSource({ sources }: TurnEvidence, sourceId: unknown, title: unknown): void {
  add(sources, textIn(sourceId), (sourceId) => ({
    sourceId,
    title: textIn(title) ?? i18n.t("agent:evidence.untitledRecord"),
  }));
}

function spanIn(value: unknown): [number, number] | undefined {
  const [start, end, ...rest] = listOf(value);
  if (!Number.isInteger(start) || !Number.isInteger(end) || rest.length) return undefined;
  return [start as number, end as number];
}

function addRefs(evidence: TurnEvidence, list: unknown, owner: EvidenceOwner): void {
  for (const item of listOf(list)) {
    const evidenceId = isObject(item) && !item[CUT] && textIn(item["evidenceId"]);
    if (!evidenceId) continue;
    const { kind, contentVersion } = item;
    const quote = textIn(item["quote"]);
    const ref: EvidenceRef = {
      evidenceId,
      sourceId: textIn(item["sourceId"]),
      sourceTitle: textIn(item["sourceTitle"]),
      chunkId: textIn(item["chunkId"]),
      quote,
      speakerRole: textIn(item["speakerRole"]),
      matchStatus: textIn(item["matchStatus"]) ?? "unmatched",
      kind: kind === "ui_action" || kind === "inference" ? kind : "quote",
      // The quote of a deleted record is replaced by one that says so.
      sourceDeleted: item["sourceDeleted"] === true || Boolean(quote?.includes("source_deleted")),
      span: spanIn(item["span"]),
      contentVersion: typeof contentVersion === "number" ? contentVersion : undefined,
      owner,
    };
    if (addRef(evidence.refs, ref)) addSource(evidence, ref.sourceId, ref.sourceTitle);
  }
}

function addNode(evidence: TurnEvidence, view: unknown): void {
  if (!isObject(view)) return;
  const id = textIn(view["nodeId"]) ?? textIn(view["id"]);
  if (!id) return;
  add(evidence.nodes, id, (nodeId) => ({
    nodeId,
    name: textIn(view["name"]) ?? nodeId,
    assetClass: textIn(view["assetClass"]) ?? "knowledge",
  }));
  addRefs(evidence, view["evidence"], { kind: "node", id });
}

function addEvent(evidence: TurnEvidence, view: unknown): void {
  if (!isObject(view)) return;
  const id = textIn(view["eventId"]) ?? textIn(view["id"]);
  if (!id) return;
  add(evidence.events, id, (eventId) => ({
    eventId,
    title: textIn(view["title"]) ?? eventId,
    occurredAt: textIn(view["occurredAt"]),
  }));
  addRefs(evidence, view["evidence"], { kind: "event", id });
}

function addHit(evidence: TurnEvidence, hit: unknown): void {
  if (!isObject(hit)) return;
  if (hit["type"] === "node") addNode(evidence, hit);
  if (hit["type"] === "event") addEvent(evidence, hit);
  if (hit["type"] === "chunk") addSource(evidence, hit["sourceId"], hit["sourceTitle"]);
}

const readers: Record<string, (evidence: TurnEvidence, data: Fields) => void> = {
  recall: (evidence, { hits }) => listOf(hits).forEach((hit) => addHit(evidence, hit)),
  get_node: (evidence, { node }) => addNode(evidence, node),
  get_event: (evidence, { event }) => addEvent(evidence, event),
  get_chunk: (evidence, { found, sourceId, sourceTitle }) => {
    if (found !== false) addSource(evidence, sourceId, sourceTitle);
  },
};

const pairs = (text: string, id: string, name: string) =>
  text.matchAll(
    new RegExp(String.raw`"${id}":\s*"([^"\\]+)"[^]{0,400}?"${name}":\s*"([^"\\]*)"`, "g"),
  );

/** Finds what a result names, however it was damaged. */
function scanText(evidence: TurnEvidence, text: string): void {
  for (const [, id, title] of pairs(text, "sourceId", "sourceTitle"))
    addSource(evidence, id, title);
  const assetClass = /"assetClass":\s*"cognition"/.test(text) ? "cognition" : "knowledge";
  for (const [, id, name = ""] of pairs(text, "nodeId", "name"))
    add(evidence.nodes, id, (nodeId) => ({ nodeId, name, assetClass }));
  for (const [, id, title = ""] of pairs(text, "eventId", "title"))
    add(evidence.events, id, (eventId) => ({ eventId, title }));
}

export const isMemoryRead = (item: TranscriptItem): boolean =>
  item.kind === "tool" && Object.hasOwn(readers, toolBaseName(item.name));

/** What one call read of the memory; null for every other tool, and without a result. */
const evidenceOfTool = oncePerItem((item: ToolItem): TurnEvidence | null => {
  if (!isMemoryRead(item) || !hasResult(item)) return null;
  const evidence = nothing();
  const { data, text = "" } = resultOf(item);
  // A long result is cut, but the model has read and may cite all that stands before the cut.
  readers[toolBaseName(item.name)]!(evidence, data ?? parseCutObject(text) ?? {});
  if (!data) scanText(evidence, text);
  return evidence;
});

/** What all calls of a turn read of the memory. */
export function evidenceOfRun(items: readonly TranscriptItem[]): TurnEvidence {
  const turn = nothing();
  for (const item of items) {
    const evidence = item.kind === "tool" ? evidenceOfTool(item) : null;
    if (!evidence) continue;
    for (const [id, source] of evidence.sources) add(turn.sources, id, () => source);
    for (const [id, node] of evidence.nodes) add(turn.nodes, id, () => node);
    for (const [id, event] of evidence.events) add(turn.events, id, () => event);
    for (const ref of evidence.refs.values()) addRef(turn.refs, ref);
  }
  return turn;
}
