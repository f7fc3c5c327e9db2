import { Hono } from "hono";
import { growthRoutes } from "#api";
import { messages } from "#language";
import { correctEvidence, reclassifyMemory } from "#managing";
import type { RequestState } from "../authentication.ts";
import { growthMessages } from "../growth-messages.ts";
import { badRequest, notFound } from "../http-error.ts";
import { mount } from "../mount.ts";

/** The user corrects a memory's quote, or what kind of memory it is. */
export const correctionsApp = new Hono<RequestState>();

mount(correctionsApp, growthRoutes.correctEvidence, ({ store, params: { evidenceId }, body }) => {
  const { result, revision } = correctEvidence(store, { evidenceId, ...body });
  if (!result.applied) throw notFound(messages(growthMessages).evidenceMissing);
  return { ok: true, revision };
});

mount(correctionsApp, growthRoutes.reclassify, ({ store, params: { kind, id }, body }) => {
  const text = messages(growthMessages);
  if (kind !== "node" && kind !== "event") throw badRequest(text.contentType);
  const memory = kind === "node" ? store.graph.getNode(id) : store.memory.get(id);
  if (!memory || memory.visibility === "hidden") throw notFound(text.contentMissing);
  const { result, revision } = reclassifyMemory(store, { kind, id, ...body });
  return { ...result, revision };
});
