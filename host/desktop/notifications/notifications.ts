import { randomBytes } from "node:crypto";
import { join } from "node:path";
import { bridge, type NotificationNavigation } from "#api";
import type { BackendClient } from "#backend";
import {
  AnnouncementSync,
  NotificationCenter,
  NotificationStore,
  type NotificationHost,
} from "#notifications";
import { log, stackOf, type NoticeEvent } from "#platform";
import type { Libraries } from "../library/libraries.ts";
import { profileChanges } from "../profile-changes.ts";
import { t } from "../translation.ts";
import type { MainWindow } from "../window/main-window.ts";
import { reachTarget, type Way } from "./open-target.ts";

interface NotificationOptions {
  userData: string;
  backend: BackendClient | null;
  window: Pick<
    MainWindow,
    "isFocused" | "broadcast" | "raiseWorkspace" | "showNotice" | "withdrawNotices"
  >;
}

export type Notifications = NonNullable<ReturnType<typeof createNotifications>>;

const logFailure = (error: unknown) => log(`通知出错:${stackOf(error)}`);

/** The program's notifications. Null when their file can't be opened: that keeps nobody from a library. */
export function createNotifications(options: NotificationOptions) {
  const { userData, backend, window } = options;
  let store: NotificationStore;
  try {
    store = new NotificationStore(join(userData, "notifications.db"));
  } catch (error) {
    log(`通知库打不开,本次运行没有通知:${stackOf(error)}`);
    return null;
  }
  /** Where a click leads. */
  let libraries: Libraries;
  /** A window that is only just opening misses the push, and asks for this instead. */
  let navigation: NotificationNavigation | null = null;

  const way = (): Way => ({
    userData,
    libraries,
    switchProfile: profileChanges({ userData }, libraries, (list) =>
      window.broadcast(bridge.profiles.onChange.channel, list),
    ).switchProfile,
    async hasAnnouncement(id) {
      await announcements?.sync(true);
      return center.announcement(id) !== null;
    },
  });

  const navigate: NotificationHost["navigate"] = async (target, profileId, native) => {
    const error = await reachTarget(way(), target, profileId).catch(() => "missing" as const);
    if (native) {
      const next = { id: randomBytes(12).toString("hex"), ...(error ? { error } : { target }) };
      navigation = next;
      await window.raiseWorkspace();
      window.broadcast(bridge.notifications.onNavigate.channel, next);
    }
    return error ? { ok: false, reason: error } : { ok: true, target };
  };

  const center: NotificationCenter = new NotificationCenter(store, {
    t,
    focused: () => window.isFocused,
    changed: (change) => window.broadcast(bridge.notifications.onChange.channel, change),
    native: ({ id, title, body }) => window.showNotice({ id, title, body }),
    dismiss: (ids) => window.withdrawNotices(ids),
    navigate,
  });
  const announcements = backend && new AnnouncementSync(backend, center, log);

  /** Opening reads the notification, so a second click finds nothing left to open. */
  async function followNotice({ id, type }: NoticeEvent): Promise<void> {
    if (type === "error") log("系统未能显示通知，消息仍保存在 App 内。");
    else if (store.get(id)?.readAt === null) await center.open(id, true);
  }

  return {
    center,
    /** Libraries need the centre themselves, so they come later, before the first of them opens. */
    leadInto: (all: Libraries): void => void (libraries = all),
    /** Null without a backend. */
    announcements,
    navigation: () => navigation,
    acknowledgeNavigation(id: unknown): void {
      if (navigation?.id === id) navigation = null;
    },
    onFocus: (): void => {
      void Promise.try(() => center.acknowledgeCurrent()).catch(logFailure);
      void announcements?.sync();
    },
    onNotice: (event: NoticeEvent): void => void followNotice(event).catch(logFailure),
    /** Comes last, when no library can send a notice any more. Never fails. */
    close: (): void => void Promise.try(() => store.close()).catch(() => {}),
  };
}
