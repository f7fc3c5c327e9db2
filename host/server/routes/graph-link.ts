/*
 * Lets the user preview, start and follow the run that brings the topics up to date. Preview and
 * run both need an engine, which `engineOr409` resolves first; the status can be read without one.
 * Conflicts with the present state, such as a missing engine or a run already going on, are turned
 * into 409 answers with a code.
 */
import { Hono } from "hono";
import { graphRoutes, type GraphLinkPreview } from "#api";
import { resolveEngine, type AgentEngine } from "#engine";
import { messages } from "#language";
import { messageOf } from "#text";
import {
  GraphLinkError,
  isSemanticHierarchyRunning,
  previewSemanticHierarchy,
  runSemanticHierarchy,
  semanticHierarchyStatus,
} from "#topics";
import type { RequestState } from "../authentication.ts";
import { HttpError } from "../http-error.ts";
import { routeMessages } from "../messages.ts";
import { mount } from "../mount.ts";

/** The user has the topics brought up to date. */
export const graphLinkApp = new Hono<RequestState>();

mount(graphLinkApp, graphRoutes.linkPreview, async ({ store }) => {
  // Comes before the check for a run, so without an engine the answer is "engine_unavailable" even
  // while a run is going on.
  const { provider, model } = (await engineOr409()).config;
  if (isSemanticHierarchyRunning(store)) {
    throw new HttpError(409, messages(routeMessages).graphLinkRunning, "graph_link_running");
  }
  const preview = await previewSemanticHierarchy(store);
  return { ...preview, engineKind: engineKindOf(provider), provider, model };
});

mount(graphLinkApp, graphRoutes.linkStatus, ({ store }) => semanticHierarchyStatus(store));

mount(graphLinkApp, graphRoutes.link, async ({ store, body: { expectedModel } }) => {
  const engine = await engineOr409();
  // A `GraphLinkError` keeps its message and code and becomes a 409. Other errors are passed on
  // unchanged.
  return runSemanticHierarchy(store, { engine }, { expectedModel }).catch((error: unknown) => {
    throw error instanceof GraphLinkError ? new HttpError(409, error.message, error.code) : error;
  });
});

/**
 * Turns whatever goes wrong while the engine is resolved into a 409 with the reason as its
 * message.
 */
async function engineOr409(): Promise<AgentEngine> {
  try {
    return (await resolveEngine()).engine;
  } catch (error) {
    throw new HttpError(409, messageOf(error), "engine_unavailable");
  }
}

/**
 * Providers not named here count as "api": "scripted", for example, passes both comparisons and
 * ends there.
 */
function engineKindOf(provider: string): GraphLinkPreview["engineKind"] {
  if (provider === "kestrilon") return "relay";
  return provider === "claude" || provider === "codex" ? "cli" : "api";
}
