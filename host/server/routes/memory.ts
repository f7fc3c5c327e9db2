/*
 * Turns requests about single memories and merge pairs into calls of the managing functions.
 * `mount` hands each handler the store and the request's parts; the handler picks the kind of
 * target, throws an HTTP error for what can't be done, and otherwise answers the outcome. Writing
 * handlers add the library's revision, by which a client can place the change in the change feed.
 */
import { Hono } from "hono";
import { memoryRoutes } from "#api";
import { messages } from "#language";
import {
  applyUserOperation,
  decideMerge,
  recordAttitude,
  restrictEvent,
  setVerification,
  type OperationResult,
} from "#managing";
import type { MemoryTxResult } from "#memory";
import { mergeQueue } from "#views";
import type { RequestState } from "../authentication.ts";
import { conflict, notFound } from "../http-error.ts";
import { routeMessages } from "../messages.ts";
import { mount } from "../mount.ts";

/** The user judges, corrects, forgets and merges memories. */
export const memoryApp = new Hono<RequestState>();

/**
 * Anything but "event" counts as a node, so an "edge" with an unknown id ends as a node that
 * wasn't found.
 */
const kindOf = (kind: string) => (kind === "event" ? "event" : "node");

mount(memoryApp, memoryRoutes.attitude, ({ store, params: { kind, id }, body }) => {
  const targetKind = kindOf(kind);
  const target = targetKind === "event" ? store.memory.get(id) : store.graph.getNode(id);
  if (!target) throw notFound(messages(routeMessages).targetNotFound(id));
  const { result, revision } = recordAttitude(store, { targetKind, targetId: id, ...body });
  return { nodeId: result.nodeId, edgeId: result.edgeId, revision };
});

mount(memoryApp, memoryRoutes.verify, ({ store, params: { kind, id }, body }) => {
  // Needs no lookup beforehand: an empty result means that the target doesn't exist.
  const { result, revision } = setVerification(store, kindOf(kind), id, body.status, body.reason);
  if (!result) throw notFound(messages(routeMessages).targetNotFound(id));
  return { ok: true, revision };
});

mount(memoryApp, memoryRoutes.operate, ({ store, params: { kind, id }, body }) => {
  const text = messages(routeMessages);
  const { operation, patch, reason } = body;
  if (kindOf(kind) === "node") {
    if (!store.graph.getNode(id)) throw notFound(text.nodeNotFound(id));
    return operated(applyUserOperation(store, { nodeId: id, operation, patch, reason }));
  }
  // Checked before the lookup, so "correct" on an unknown event answers 409, not 404.
  if (operation !== "restrict") {
    throw conflict(text.eventOperationUnsupported, { operation }, "event_operation_unsupported");
  }
  if (!store.memory.get(id)) throw notFound(text.eventNotFound(id));
  // Without a policy in the patch the event is restricted; "normal" lifts that again.
  return operated(restrictEvent(store, id, patch.callPolicy ?? "restricted", reason));
});

function operated({ result: { applied, snapshotId }, revision }: MemoryTxResult<OperationResult>) {
  return { applied, snapshotId, revision };
}

mount(memoryApp, memoryRoutes.merges, ({ store, query }) => ({
  items: mergeQueue(store, query.limit),
}));

mount(memoryApp, memoryRoutes.decideMerge, ({ store, params: { candidateId }, body }) => {
  // An unknown pair is an error, while one already decided passes and answers null for `keptId`.
  if (!store.merges.get(candidateId)) {
    throw notFound(messages(routeMessages).mergeNotFound(candidateId));
  }
  const { result, revision } = decideMerge(store, candidateId, body.decision, body.keepId);
  return { keptId: result.keptId, revision };
});
