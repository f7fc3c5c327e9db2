import type { LinkedChat } from "../memory/linked-chat.ts";
import type { LiveSession } from "./live-session.ts";
import { append, runningRun } from "./log-writer.ts";
import { logged } from "./logged.ts";
import { abort } from "./messages.ts";

/** A loaded session as its link to the memory sees it. */
export const linkedChat = (live: LiveSession): LinkedChat => ({
  id: live.id,
  events: live.events,
  view: live.view,
  attachments: live.sessions.attachments,
  header: () => live.header,
  runningRun: () => runningRun(live),
  isClosed: () => live.closed,
  record: (body) => append(live, [body]),
  stopStaleRun: () => logged("abort after memory invalidation failed", () => abort(live, false)),
});
