import { Hono } from "hono";
import { sourceTitleOf } from "#access";
import { ingestRoutes } from "#api";
import { prepareSessionIngest, SessionExtractingError, startJob } from "#intake";
import { messages } from "#language";
import type { RequestState } from "../authentication.ts";
import { conflict } from "../http-error.ts";
import { routeMessages } from "../messages.ts";
import { mount } from "../mount.ts";

const nothingNew = () => messages(routeMessages).noNewSessionContent;

/** Conversations of the program itself are saved into the memory, again and again as they grow. */
export const ingestSessionApp = new Hono<RequestState>();

mount(ingestSessionApp, ingestRoutes.session, async ({ store, userId, body }) => {
  const { sessionId, turns, startedAt, engine } = body;
  const title = body.title.trim() || messages(routeMessages).untitledChat;
  const { source, entry, newTurns } = await prepareSessionIngest(store, {
    kind: "conversation",
    filename: `session:${sessionId}`,
    title,
    startedAt,
    turns,
    assistantSpeaker: "Kestrilon",
    originSessionId: sessionId,
    engine,
  }).catch((error: unknown) => {
    if (!(error instanceof SessionExtractingError)) throw error;
    const { extractStatus } = error;
    throw conflict(
      messages(routeMessages).sessionExtracting,
      { extractStatus },
      "session_extracting",
    );
  });
  const sourceId = source?.sourceId ?? null;
  if (entry) {
    const { jobId } = startJob(store, userId, [entry], 0, 0);
    const accepted = [{ sourceId: entry.sourceId, title }];
    return { jobId, accepted, duplicates: [], rejected: [], sourceId, newTurns };
  }
  const duplicates = source
    ? [{ sourceId: source.sourceId, title: sourceTitleOf(source) ?? title }]
    : [];
  const { jobId } = startJob(store, userId, [], duplicates.length, 0, nothingNew);
  return { jobId, accepted: [], duplicates, rejected: [], sourceId, newTurns };
});
