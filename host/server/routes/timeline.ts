import { Hono } from "hono";
import { timelineRoutes } from "#api";
import { messages } from "#language";
import { timelineThread } from "#views";
import type { RequestState } from "../authentication.ts";
import { finishedJson } from "../finished-json.ts";
import { badRequest, notFound } from "../http-error.ts";
import { routeMessages } from "../messages.ts";
import { mount } from "../mount.ts";

/** The user's own memories along time. */
export const timelineApp = new Hono<RequestState>();

const badCursor = () => badRequest(messages(routeMessages).invalidRequest);

mount(timelineApp, timelineRoutes.read, ({ store, query }) =>
  finishedJson(timelineThread.ask(store, "read", query)),
);

mount(timelineApp, timelineRoutes.buckets, ({ store, query }) =>
  finishedJson(timelineThread.ask(store, "buckets", query)),
);

mount(timelineApp, timelineRoutes.list, ({ store, query }) =>
  finishedJson(timelineThread.ask(store, "list", query), badCursor),
);

mount(timelineApp, timelineRoutes.intervals, ({ store, query }) =>
  finishedJson(timelineThread.ask(store, "intervals", query), badCursor),
);

// Last, since it would take the names above for ids.
mount(timelineApp, timelineRoutes.detail, ({ store, params: { eventId } }) =>
  finishedJson(timelineThread.ask(store, "detail", eventId), () =>
    notFound(messages(routeMessages).eventNotFound(eventId)),
  ),
);
