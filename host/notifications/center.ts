import type {
  NotificationChange,
  NotificationChannel,
  NotificationContext,
  NotificationCounts,
  NotificationItem,
  NotificationOpening,
  NotificationPage,
  NotificationRecord,
  NotificationTarget,
  PublishedAnnouncement,
} from "#api";
import type { HostTexts } from "#catalogue";
import { shortenTitle } from "#text";
import {
  visible,
  type NotificationInput,
  type NotificationScope,
  type NotificationStore,
} from "./store.ts";
import { formatNotification } from "./texts.ts";

const SUBJECT_LENGTH = 100;

/** What the centre needs of the desktop. */
export interface NotificationHost {
  t: HostTexts;
  /** Whether the user is looking at the window. */
  focused: () => boolean;
  /** Tells the window. */
  changed: (change: NotificationChange) => void;
  /** Shows a notification through the operating system. */
  native: (item: NotificationItem) => void;
  /** Withdraws notifications from the operating system. */
  dismiss: (ids: string[]) => void;
  /** Makes sure that a target can be shown; `native` when the operating system's notification was clicked. */
  navigate: (
    target: NotificationTarget,
    profileId: string | null,
    native: boolean,
  ) => Promise<NotificationOpening>;
}

type Presented = Required<Omit<NotificationChange, "counts">>;

function isShown(target: NotificationTarget, context: NotificationContext): boolean {
  if (target.type === "conversation") return target.sessionId === context.conversationId;
  if (target.type === "source") return target.sourceId === context.sourceId;
  if (target.type !== context.page) return false;
  return target.type !== "settings" || target.view === context.settingsView;
}

function withCleanSubject(input: NotificationInput): NotificationInput {
  const subject = input.data.subject?.replaceAll(/[\r\n\t]/g, " ");
  if (!subject) return input;
  return { ...input, data: { ...input.data, subject: shortenTitle(subject, SUBJECT_LENGTH) } };
}

/**
 * The only writer of notifications. It tells of each event once, in the right place: not at all when
 * it is on the screen, in the window when that is in front, else through the operating system.
 */
export class NotificationCenter {
  readonly store: NotificationStore;
  readonly #host: NotificationHost;
  #scope: NotificationScope = { profileId: "default" };
  #context: NotificationContext = {};

  constructor(store: NotificationStore, host: NotificationHost) {
    this.store = store;
    this.#host = host;
  }

  setScope(scope: NotificationScope): void {
    if (scope.profileId !== this.#scope.profileId) this.#context = {};
    this.#scope = scope;
    this.#publishCounts();
  }

  setContext(context: NotificationContext): void {
    this.#context = context;
    this.acknowledgeCurrent();
  }

  /** What the user is looking at counts as read. */
  acknowledgeCurrent(): void {
    if (this.#host.focused()) this.#withdraw(this.store.readContext(this.#scope, this.#context));
  }

  list(channel: NotificationChannel, cursor?: string, limit?: number): NotificationPage {
    const { items, nextCursor } = this.store.list(this.#scope, channel, cursor, limit);
    return { items: items.map((record) => this.#item(record)), nextCursor, counts: this.counts() };
  }

  counts(): NotificationCounts {
    return this.store.counts(this.#scope);
  }

  announcement(id: string): NotificationItem | null {
    const record = this.store.get(id);
    return record?.channel === "announcements" ? this.#item(record) : null;
  }

  /** Stores and presents what one notice has to tell, in one transaction; known events are passed over. */
  push(...inputs: NotificationInput[]): void {
    const presented = this.store.atomically(() =>
      inputs.flatMap((input) => {
        const record = this.store.add(withCleanSubject(input));
        return record && visible(record, this.#scope) ? [this.#decide(record)] : [];
      }),
    );
    for (const one of presented) this.#present(one);
  }

  /** Takes over the maker's whole list; of several new announcements only the newest alerts. */
  syncAnnouncements(announcements: PublishedAnnouncement[]): void {
    const { added, removed, changed } = this.store.syncAnnouncements(announcements);
    if (!changed) return;
    this.#host.dismiss(removed);
    this.#publishCounts();
    const [newest] = added.toSorted((a, b) => b.createdAt - a.createdAt);
    if (newest) this.#present(this.#decide(newest));
  }

  read(id: string): void {
    if (this.store.read(id, this.#scope)) this.#withdraw([id]);
  }

  readAll(channel: NotificationChannel): void {
    this.#withdraw(this.store.readAll(this.#scope, channel));
  }

  /**
   * Reads a notification, also when its target then can't be shown. Only the operating system's
   * notification may lead into another profile.
   */
  async open(id: string, native = false): Promise<NotificationOpening> {
    const missing = { ok: false, reason: "missing" } as const;
    const record = this.store.get(id);
    if (!record || !(native || visible(record, this.#scope))) return missing;
    this.store.read(id);
    this.#withdraw([id]);
    return this.#host.navigate(record.target, record.profileId, native).catch(() => missing);
  }

  /** With `memoryOnly`, the notifications of the profile's chats stay. */
  clearProfile(profileId: string, memoryOnly = false): void {
    this.#withdraw(this.store.removeProfile(profileId, memoryOnly));
  }

  /** A restore has replaced every library: what was told of their records no longer holds. */
  clearAllMemories(): void {
    for (const profileId of this.store.profileIds()) this.clearProfile(profileId, true);
  }

  removeTargets(profileId: string, type: "conversation" | "source", ids: string[]): void {
    this.#withdraw(this.store.removeTargets(profileId, type, ids));
  }

  /** Chooses the place of a new notification; one whose target is on the screen is read at once. */
  #decide(record: NotificationRecord): Presented {
    const added = this.#item(record);
    if (!this.#host.focused()) return { added, presentation: "system" };
    if (!isShown(record.target, this.#context))
      return { added, presentation: this.store.preferences().inApp ? "in-app" : "inline" };
    this.store.read(record.id);
    return { added: { ...added, readAt: Date.now() }, presentation: "inline" };
  }

  #present({ added, presentation }: Presented): void {
    this.#host.changed({ counts: this.counts(), added, presentation });
    if (presentation === "system" && this.store.preferences().system) this.#host.native(added);
  }

  #withdraw(ids: string[]): void {
    if (ids.length === 0) return;
    this.#host.dismiss(ids);
    this.#publishCounts();
  }

  #publishCounts(): void {
    this.#host.changed({ counts: this.counts() });
  }

  #item(record: NotificationRecord): NotificationItem {
    return { ...record, ...formatNotification(record, this.#host.t) };
  }
}
