// What is sent to the verifier about one window, and about a whole document.
import type { VerifyRequest } from "#engine";
import type { StagedAsset, StagedWindow } from "#publishing";
import { shorten } from "#text";
import type { PriorAsset } from "../context/window-block.ts";
import {
  assetQuestions,
  DOCUMENT_QUESTIONS,
  edgeQuestions,
  eventQuestions,
  nameOf,
  POLICY_NOTE,
  WINDOW_QUESTIONS,
  type Questions,
} from "./questions.ts";

/**
 * Limits the assets in one window request; relations and events aren't counted.
 */
const ASSETS_PER_REQUEST = 30;
/** How many assets of earlier windows are named. */
const PRIOR_NAMES = 80;
/**
 * The first 200 in window order are listed, so in a long document the assets of the last windows
 * may be absent. Events have no such limit.
 */
const DOC_ASSETS_CAP = 200;
/** How many characters of a description the document's list shows. */
const DESCRIPTION_HEAD = 80;

export type RecordMeta = { sourceKind: string; filename: string | null; title: string | null };

/**
 * What a window's requests are built from. The priorAssets serve only to find repetitions; no
 * questions are asked about them one by one.
 */
export type WindowInput = {
  text: string;
  staged: StagedWindow;
  priorAssets: readonly PriorAsset[];
  meta: RecordMeta;
};

/** An asset or event by its local id, a relation by its index. */
type Target = { kind: "asset" | "edge" | "event" | "window"; id: string };

/** A request, and what each of its questions is about. */
export type Plan = { request: VerifyRequest; refs: Map<string, { target: Target; dim: string }> };

/**
 * Shown beside the code, not instead of it, because the questions and the policy speak of the
 * codes.
 */
const ATTRIBUTION_LABEL: Record<string, string> = {
  user: "用户本人",
  author: "资料作者",
  assistant: "助手",
  other_person: "别人",
  unknown: "不明",
};
const STANCE_LABEL: Record<string, string> = {
  endorsed: "认同",
  opposed: "反对",
  undecided: "未定",
  quoted: "只是转述",
};
/**
 * Any status not listed here is shown as not found in the text.
 */
const LOCATION_LABEL: Record<string, string> = {
  matched: "在正文里找到了",
  ambiguous: "正文里有多处",
};

/** Something that is asked about: its entry in the state, and its questions. */
type Item = { ref: string; target: Target; questions: Questions; entry?: object };

/** One request for every 30 assets; the first also asks about relations, events and the window as a whole. */
export function buildWindowPlans({ text, staged, priorAssets, meta }: WindowInput): Plan[] {
  // Numbered before the cut into batches, so refs are unique over all requests of the window: the
  // second batch starts at a31.
  const assets = staged.assets.map((asset, index) => assetItem(`a${index + 1}`, asset));
  const [edges, events] = [edgeItems(staged), eventItems(staged)];
  // Has no entry, since the text and the summary in the state already show the window.
  const whole: Item = {
    ref: "window",
    target: { kind: "window", id: "" },
    questions: WINDOW_QUESTIONS,
  };
  // Takes the end of the list when there are more than 80.
  const prior = priorAssets.slice(-PRIOR_NAMES).map(({ name, kind }) => `${name}(${kind})`);
  // 61 assets make three requests of 30, 30 and 1. With no assets there is still one, or the
  // relations, events and the window itself would never be asked about.
  const length = Math.max(1, Math.ceil(assets.length / ASSETS_PER_REQUEST));
  return Array.from({ length }, (_, batch) => {
    const own = assets.slice(batch * ASSETS_PER_REQUEST, (batch + 1) * ASSETS_PER_REQUEST);
    const isFirst = batch === 0;
    // Every batch carries the full text and summary, because each request is answered by itself.
    // Relations and events are shown only where they are asked about.
    const state = {
      抽取政策: POLICY_NOTE,
      文档: documentEntry(meta),
      正文: text,
      ...(prior.length > 0 && { 前文已抽: prior }),
      本段摘要: staged.summary,
      本段抽出的资产: entriesOf(own),
      ...(isFirst && edges.length > 0 && { 本段抽出的关系: entriesOf(edges) }),
      ...(isFirst && events.length > 0 && { 本段抽出的事件: entriesOf(events) }),
    };
    return planOf(state, isFirst ? [...own, ...edges, ...events, whole] : own);
  });
}

/** All that the windows brought, without their texts. */
export function buildDocumentPlan(
  windows: readonly StagedWindow[],
  meta: RecordMeta,
): VerifyRequest {
  // The section is noted before the list is flattened and cut; it counts positions in `windows`,
  // from 1. Of a description only the first line is used, shortened to 80 characters.
  const assets = windows
    .flatMap((window, index) => window.assets.map(({ change }) => ({ section: index + 1, change })))
    .slice(0, DOC_ASSETS_CAP)
    .map(({ section, change: { kind, name, description } }, index) => ({
      ref: `a${index + 1}`,
      段: section,
      kind,
      name,
      ...(description && {
        description: shorten(description.split("\n", 1)[0]!, DESCRIPTION_HEAD, "…"),
      }),
    }));
  const events = windows.flatMap((window, index) =>
    window.events.map(({ change: { title, eventType, occurredAt } }) => ({
      段: index + 1,
      title,
      eventType,
      ...(occurredAt && { occurredAt }),
    })),
  );
  const state = {
    抽取政策: POLICY_NOTE,
    文档: { ...documentEntry(meta), 分段数: windows.length },
    各段摘要: windows.map(({ summary }, index) => ({ 段: index + 1, 摘要: summary })),
    全部资产: assets,
    ...(events.length > 0 && { 全部事件: events }),
  };
  // All of these are about the whole document, so the prefix is fixed and no map of targets is
  // needed.
  const questions = Object.entries(DOCUMENT_QUESTIONS).map(
    ([dim, question]) => [`doc.${dim}`, question] as const,
  );
  return { state, questions: Object.fromEntries(questions) };
}

/**
 * Builds the questions and their targets under the same keys, such as "a3.evidence", so that an
 * answer can be traced to its item. Refs must be unique within a plan; the prefixes a, e and v
 * keep the kinds apart.
 */
function planOf(state: VerifyRequest["state"], items: readonly Item[]): Plan {
  const plan: Plan = { request: { state, questions: {} }, refs: new Map() };
  for (const { ref, target, questions } of items) {
    for (const [dim, question] of Object.entries(questions)) {
      plan.request.questions[`${ref}.${dim}`] = question;
      plan.refs.set(`${ref}.${dim}`, { target, dim });
    }
  }
  return plan;
}

/**
 * Leaves out target and questions: the verifier sees the ref, never the local id behind it.
 */
function entriesOf(items: readonly Item[]): object[] {
  return items.map(({ ref, entry }) => ({ ref, ...entry }));
}

function documentEntry({ sourceKind, filename, title }: RecordMeta): object {
  return { 类型: sourceKind, ...(filename && { 文件名: filename }), ...(title && { 标题: title }) };
}

function assetItem(ref: string, asset: StagedAsset): Item {
  const { assetClass, kind, name, description, assertedBy, assertedName, stance } = asset.change;
  const entry = {
    assetClass,
    kind,
    name,
    ...(description && { description }),
    assertedBy: labelled(assertedBy, ATTRIBUTION_LABEL) + (assertedName ? `:${assertedName}` : ""),
    stance: labelled(stance, STANCE_LABEL),
    quotes: quoteEntries(asset),
  };
  // The ref is for the verifier, the local id for whoever acts on the verdict, such as the
  // feedback for a redo.
  return {
    ref,
    target: { kind: "asset", id: asset.localId },
    entry,
    questions: assetQuestions(ref, asset),
  };
}

function edgeItems(window: StagedWindow): Item[] {
  // A relation is targeted by its index from 0, while its ref counts from 1: e1 stands for target
  // "0". Reordering the edges in between would make a target point to another relation.
  return window.edges.map((edge, index) => {
    const { relation, from, to } = edge.change;
    const ref = `e${index + 1}`;
    const entry = {
      relation,
      from: nameOf(from, window),
      to: nameOf(to, window),
      quotes: quoteEntries(edge),
    };
    return {
      ref,
      target: { kind: "edge", id: String(index) },
      entry,
      questions: edgeQuestions(ref, edge, window),
    };
  });
}

function eventItems(window: StagedWindow): Item[] {
  return window.events.map((event, index) => {
    const { title, eventType, occurredAt, participants } = event.change;
    const ref = `v${index + 1}`;
    // Participants are given by name, in the same words as in the question about them; one that
    // can't be resolved keeps its reference.
    const entry = {
      title,
      eventType,
      ...(occurredAt && { occurredAt }),
      participants: participants.map((participant) => nameOf(participant, window)),
      quotes: quoteEntries(event),
    };
    return {
      ref,
      target: { kind: "event", id: event.localId },
      entry,
      questions: eventQuestions(ref, event, window),
    };
  });
}

/**
 * A quote that wasn't located is still sent, marked as such, so the verifier can weigh it.
 */
function quoteEntries({ quotes }: Pick<StagedAsset, "quotes">): object[] {
  return quotes.map(({ quote, status }) => ({
    quote,
    定位: LOCATION_LABEL[status] ?? "正文里没找到",
  }));
}

/**
 * "user" becomes "user(用户本人)"; a code without a label is repeated in the brackets.
 */
function labelled(code: string, labels: Record<string, string>): string {
  return `${code}(${labels[code] ?? code})`;
}
