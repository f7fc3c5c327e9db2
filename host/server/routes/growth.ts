/*
 * Applies the user's manual changes to events, topics and reference edges. Each route first checks
 * what was typed against the store, and throws a 404 or 400 with a text from growthMessages,
 * before it hands the change to the managing or topics code that writes it. Keep that order: the
 * checks made here come before the first write, so a request they refuse has changed nothing.
 */
import { Hono } from "hono";
import { growthRoutes, type CheckedBody } from "#api";
import { messages } from "#language";
import { confirmEventSubject, editedDate, updateEvent, type EventPatch } from "#managing";
import type { NodeRecord, SqliteStoreImpl } from "#store";
import { messageOf } from "#text";
import { governReferenceEdge, governTopic, shownTopic, splitOff } from "#topics";
import { visibleNode } from "#views";
import type { RequestState } from "../authentication.ts";
import { growthMessages } from "../growth-messages.ts";
import { badRequest, notFound } from "../http-error.ts";
import { mount } from "../mount.ts";

/** The user corrects events, topics and citations by hand. */
export const graphGrowthApp = new Hono<RequestState>();

mount(graphGrowthApp, growthRoutes.updateEvent, ({ store, params: { eventId }, body }) => {
  const text = messages(growthMessages);
  const event = store.memory.get(eventId);
  // A hidden event gets the same answer as one that doesn't exist.
  if (!event || event.visibility === "hidden") throw notFound(text.eventMissing);
  const { subjectKind, subjectId, actionStatus, reason } = body;
  // Three cases stay apart from here on: undefined leaves a date alone, null clears it, and a text
  // sets it.
  const [occurredAt, dueAt] = [body.occurredAt, body.dueAt].map(trimmedOrNull);
  // An unchanged date adds nothing to the patch, so the event's precision and time status aren't
  // rewritten when the user edits something else.
  const time =
    occurredAt === undefined || occurredAt === event.occurredAt ? {} : timeOf(occurredAt);
  // Called only for its refusal; the patch below carries the trimmed text itself.
  if (dueAt) checkedDate(dueAt);
  if (subjectKind === "entity" && store.graph.getNode(subjectId ?? "")?.assetClass !== "entity") {
    throw badRequest(text.chooseSubject);
  }
  if (subjectKind) confirmEventSubject(store, { eventId, subjectKind, subjectId, reason });
  updateEvent(store, { eventId, patch: { ...time, dueAt, actionStatus }, reason });
  return { ok: true, revision: store.changes.currentRevision() };
});

/** An empty text clears a date, as null does. */
function trimmedOrNull(typed: string | null | undefined) {
  // "  " becomes null and " 2024 " becomes "2024"; null and undefined pass through as they are.
  return typeof typed === "string" ? typed.trim() || null : typed;
}

function timeOf(typed: string | null): EventPatch {
  if (typed) return { ...checkedDate(typed), timeStatus: "bound" };
  // Clearing the date resets its precision and status with it, so that the three never disagree.
  return { occurredAt: null, timePrecision: "unknown", timeStatus: "unknown" };
}

function checkedDate(typed: string) {
  const date = editedDate(typed);
  // A string from editedDate is the key of a message that says what is wrong; a date that could be
  // read comes back as an object.
  if (typeof date === "string") throw badRequest(messages(growthMessages)[date]);
  return date;
}

type TopicChange = CheckedBody<typeof growthRoutes.operateTopic>;

const LONGEST_TOPIC_NAME = 80;

mount(graphGrowthApp, growthRoutes.operateTopic, ({ store, params: { nodeId }, body }) => {
  const text = messages(growthMessages);
  const topic = visibleNode(store, nodeId);
  if (topic?.assetClass !== "nav") throw notFound(text.topicMissing);
  const { operation, name = "", targetId } = body;
  const needsName = operation === "rename" || operation === "split";
  if (needsName && !name.trim()) throw badRequest(text.topicName);
  // Measured on the untrimmed name and for every operation: 80 characters pass, 81 don't.
  if (name.length > LONGEST_TOPIC_NAME) throw badRequest(text.topicLength);
  if (operation === "merge") checkMerge(store, nodeId, targetId);
  // Only a split has groups; the other operations pass undefined.
  const groups = operation === "split" ? groupsOfSplit(store, topic, body) : undefined;
  return { ok: true, ...governTopic(store, { nodeId, operation, name, targetId, groups }) };
});

/**
 * A missing target defaults to the topic itself, so it fails the same test as a merge with itself.
 */
function checkMerge(store: SqliteStoreImpl, nodeId: string, targetId = nodeId): void {
  const text = messages(growthMessages);
  if (targetId === nodeId || store.graph.getNode(targetId)?.assetClass !== "nav") {
    throw badRequest(text.chooseTopic);
  }
  const tier = shownTopic(store, nodeId)?.tier;
  // Topics merge only within one tier. A topic that isn't shown has no tier and is refused, even
  // if the target has none either.
  if (!tier || tier !== shownTopic(store, targetId)?.tier) throw badRequest(text.sameTier);
}

function groupsOfSplit(store: SqliteStoreImpl, node: NodeRecord, change: TopicChange) {
  const text = messages(growthMessages);
  const { name = "", memberIds = [] } = change;
  if (memberIds.length === 0) throw badRequest(text.splitMembers);
  const topic = shownTopic(store, node.nodeId);
  const groups = topic && splitOff(store, topic, { name, memberIds });
  // Reached both when the topic isn't shown and when splitOff finds no valid division.
  if (!groups) throw badRequest(text.partialSplit);
  return groups;
}

/**
 * Maps the message of a thrown error to the answer for the user. The values are functions, so the
 * error and its text are made when a refusal happens and not when the module loads.
 */
const EDGE_REFUSALS = new Map<string, () => Error>([
  ["reference_not_found", () => notFound(messages(growthMessages).referenceMissing)],
  ["reference_unsupported", () => badRequest(messages(growthMessages).referenceUnsupported)],
  ["reference_inactive", () => badRequest(messages(growthMessages).referenceInactive)],
  ["reference_not_removed", () => badRequest(messages(growthMessages).referenceNotRemoved)],
]);

mount(graphGrowthApp, growthRoutes.operateEdge, ({ store, params: { edgeId }, body }) => {
  try {
    const { result, revision } = governReferenceEdge(store, { edgeId, ...body });
    return { ok: true, edgeId: result.edgeId, revision };
  } catch (error) {
    // An error with a message that isn't in the map is thrown on unchanged.
    throw EDGE_REFUSALS.get(messageOf(error))?.() ?? error;
  }
});
