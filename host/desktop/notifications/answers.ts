import type { BridgeAnswers, NotificationChannel, NotificationContext } from "#api";
import { isObject, fieldsOf, shorten } from "#text";
import type { Notifications } from "./notifications.ts";

function channelOf(value: unknown = "system"): NotificationChannel {
  if (value === "system" || value === "announcements") return value;
  throw new Error("Invalid notification channel");
}

function idOf(value: unknown): string {
  if (typeof value === "string" && value && value.length <= 128) return value;
  throw new Error("Invalid notification id");
}

function cursorOf(value: unknown): string | undefined {
  if (value === undefined || (typeof value === "string" && value.length <= 512)) return value;
  throw new Error("Invalid notification cursor");
}

function contextOf(value: unknown): NotificationContext {
  const { page, ...fields } = fieldsOf(value);
  const context: NotificationContext = {};
  if (page === "review" || page === "records" || page === "settings") context.page = page;
  for (const name of ["conversationId", "sourceId", "settingsView", "reviewSourceId"] as const) {
    const text = fields[name];
    if (typeof text === "string") context[name] = shorten(text, 200);
  }
  return context;
}

/** What the host does for the bell and for its two switches. */
export function notificationAnswers(
  notifications: Notifications | null | undefined,
): BridgeAnswers["notifications"] {
  function center() {
    if (!notifications) throw new Error("Notification center unavailable");
    return notifications.center;
  }
  const sync = (force: boolean) => notifications?.announcements?.sync(force);

  return {
    async list(query) {
      const { channel, cursor, limit } = fieldsOf(query);
      const page = [channelOf(channel), cursorOf(cursor)] as const;
      if (channel === "announcements") await sync(true);
      return center().list(...page, typeof limit === "number" ? limit : undefined);
    },
    counts() {
      void sync(false);
      return center().counts();
    },
    async announcement(value) {
      const id = idOf(value);
      await sync(true);
      return center().announcement(id);
    },
    read(id) {
      center().read(idOf(id));
      return center().counts();
    },
    readAll(channel) {
      center().readAll(channelOf(channel));
      return center().counts();
    },
    open: (id) => center().open(idOf(id)),
    preferences: (change) =>
      isObject(change) ? center().store.setPreferences(change) : center().store.preferences(),
    context: (context) => center().setContext(contextOf(context)),
    navigation: () => notifications?.navigation() ?? null,
    acknowledgeNavigation: (id) => notifications?.acknowledgeNavigation(id),
  };
}
