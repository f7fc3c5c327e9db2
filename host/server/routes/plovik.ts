/*
 * Serves the routes around a Plovik connection. Status, pairing and unlinking go to one connector
 * kept in module state, which `setPlovikConnector` sets or clears; while it is null, status
 * answers a fixed value, and pairing and unlinking fail with 503. The meeting routes don't touch
 * the connector: they read and change the store of the request. A meeting has an active and a
 * materials revision and may have a pending one, which the last two routes confirm or reject, with
 * their errors going through `refuse`.
 */
import { Hono } from "hono";
import {
  plovikConnectorRoutes,
  plovikMeetingRoutes,
  type PlovikConnectorStatus,
  type PlovikMeetingListItem,
} from "#api";
import {
  confirmPlovikPending,
  DEFAULT_MEETING_TITLE,
  PlovikPendingError,
  rejectPlovikPending,
  type PlovikConnector,
} from "#intake";
import { defineMessages, messages } from "#language";
import type { PlovikMeetingState, SqliteStoreImpl } from "#store";
import type { RequestState } from "../authentication.ts";
import { conflict, HttpError, notFound } from "../http-error.ts";
import { mount } from "../mount.ts";

/** The connection to Plovik, and the meetings that it has brought. */
export const plovikApp = new Hono<RequestState>();

const plovikMessages = defineMessages(
  {
    notFound: "会议不存在",
    pendingChanged: "这场会议的新版本已经变了,请重新查看后再操作",
    sourceBusy: "这场会议正在整理,整理完成后再合并新版本",
  },
  {
    notFound: "Meeting not found",
    pendingChanged:
      "The new version of this meeting has changed. Review it again before continuing.",
    sourceBusy:
      "This meeting is still being processed. Merge the new version after processing finishes.",
  },
);

/**
 * Answered while no connector is set, so that a client gets a status of the usual shape instead of
 * an error.
 */
const UNAVAILABLE: PlovikConnectorStatus = {
  configured: false,
  profileId: null,
  profileName: null,
  state: "unavailable",
  lastReceivedAt: null,
  lastError: null,
  pendingAcks: 0,
  gone: { count: 0, lastId: null, lastAt: null },
};

let connector: PlovikConnector | null = null;

export function setPlovikConnector(next: PlovikConnector | null): void {
  connector = next;
}

function requireConnector(): PlovikConnector {
  if (connector) return connector;
  throw new HttpError(503, "Plovik endpoint is not configured", "plovik_unavailable");
}

mount(plovikApp, plovikConnectorRoutes.status, () => connector?.status() ?? UNAVAILABLE);

// `requireConnector` throws before there is a promise to catch on, so a missing connector keeps
// its 503; only a rejection of `pair` becomes the 409.
mount(plovikApp, plovikConnectorRoutes.pair, () =>
  requireConnector()
    .pair()
    .catch(() => {
      throw new HttpError(409, "Pairing unavailable; please retry later", "plovik_pair_failed");
    }),
);

mount(plovikApp, plovikConnectorRoutes.unlink, async () => {
  await requireConnector()
    .unlink()
    .catch(() => {
      throw new HttpError(502, "Remote unlink failed; please retry", "plovik_unlink_failed");
    });
  return { ok: true as const };
});

/**
 * The title is the user's own if there is one, then the meeting's, then the default. A pending
 * revision alone decides the status.
 */
function listItem(store: SqliteStoreImpl, state: PlovikMeetingState): PlovikMeetingListItem {
  const { sourceId, pendingRevision } = state;
  return {
    sourceId,
    meetingId: state.meetingId,
    title: store.sources.get(sourceId)?.userTitle ?? state.title ?? DEFAULT_MEETING_TITLE,
    recordedAt: state.recordedAt,
    activeRevision: state.activeRevision,
    materialsRevision: state.materialsRevision,
    pendingRevision,
    status: pendingRevision ? "pending_confirmation" : "current",
  };
}

mount(plovikApp, plovikMeetingRoutes.list, ({ store }) => ({
  items: store.plovik.list().map((state) => listItem(store, state)),
}));

mount(plovikApp, plovikMeetingRoutes.detail, ({ store, params: { sourceId } }) => {
  const state = store.plovik.get(sourceId);
  if (!state) throw notFound(messages(plovikMessages).notFound);
  // Relies on the store holding the revisions that the state names; the `!` checks nothing at run
  // time.
  const snapshot = (revision: string) => store.plovik.revision(sourceId, revision)!.snapshot;
  return {
    ...listItem(store, state),
    active: snapshot(state.activeRevision),
    materials: snapshot(state.materialsRevision),
    pending: state.pendingRevision === null ? null : snapshot(state.pendingRevision),
  };
});

/**
 * Other kinds of error are passed on unchanged. An unknown meeting becomes "not found"; a busy
 * source gets its own conflict text, and the remaining codes share the text about a changed
 * version.
 */
function refuse(error: unknown): never {
  if (!(error instanceof PlovikPendingError)) throw error;
  const { code } = error;
  const text = messages(plovikMessages);
  if (code === "plovik_meeting_not_found") throw notFound(text.notFound, code);
  const message = code === "plovik_source_busy" ? text.sourceBusy : text.pendingChanged;
  throw conflict(message, undefined, code);
}

mount(plovikApp, plovikMeetingRoutes.confirmPending, ({ store, userId, params, body }) =>
  confirmPlovikPending(store, { userId, ...params, ...body }).catch(refuse),
);

// `Promise.try` turns a synchronous throw into a rejection; without it the error would never reach
// `refuse`.
mount(plovikApp, plovikMeetingRoutes.rejectPending, ({ store, params, body }) =>
  Promise.try(() => rejectPlovikPending(store, { ...params, ...body })).catch(refuse),
);
