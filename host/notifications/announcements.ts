import { announcementRoutes, type PublishedAnnouncement } from "#api";
import { BackendError, type BackendClient } from "#backend";
import { messageOf } from "#text";
import type { NotificationCenter } from "./center.ts";

/** The list is fetched every five minutes. */
const PERIOD_MS = 300_000;
/** A sync that is not forced keeps this distance from the start of the one before. */
const SPACING_MS = 30_000;
const PAGE_TIMEOUT_MS = 10_000;
/** The most attempts at a list that changes while its pages are fetched. */
const ATTEMPTS = 3;

/** Keeps the stored announcements equal to the backend's list. Only a whole list changes anything. */
export class AnnouncementSync {
  readonly #client: BackendClient;
  readonly #center: Pick<NotificationCenter, "syncAnnouncements">;
  readonly #log: (line: string) => void;
  readonly #closing = new AbortController();
  #timer: NodeJS.Timeout | undefined;
  #running: Promise<void> | null = null;
  #startedAt = 0;

  constructor(client: BackendClient, center: NotificationCenter, log: (line: string) => void) {
    this.#client = client;
    this.#center = center;
    this.#log = log;
  }

  start(): void {
    if (this.#timer || this.#closing.signal.aborted) return;
    this.#timer = setInterval(() => void this.sync(), PERIOD_MS).unref();
    void this.sync();
  }

  /** Settles with the sync under way, if any. Never fails. */
  async sync(force = false): Promise<void> {
    const isDue = force || Date.now() - this.#startedAt >= SPACING_MS;
    if (isDue && !this.#closing.signal.aborted)
      this.#running ??= this.#run().finally(() => (this.#running = null));
    await this.#running;
  }

  close(): void {
    clearInterval(this.#timer);
    this.#closing.abort();
  }

  async #run(): Promise<void> {
    this.#startedAt = Date.now();
    const { signal } = this.#closing;
    try {
      const announcements = await this.#fetchAll();
      if (!signal.aborted) this.#center.syncAnnouncements(announcements);
    } catch (error) {
      if (!signal.aborted) this.#log(`公告同步失败：${messageOf(error)}`);
    }
  }

  async #fetchAll(attempt = 1): Promise<PublishedAnnouncement[]> {
    const route = announcementRoutes.list;
    const all: PublishedAnnouncement[] = [];
    let cursor: string | null = null;
    try {
      do {
        const query: { limit: number; cursor?: string } = { limit: 50, ...(cursor && { cursor }) };
        const signal = AbortSignal.any([
          this.#closing.signal,
          AbortSignal.timeout(PAGE_TIMEOUT_MS),
        ]);
        const page = route.response.parse(await this.#client.call(route, { query, signal }));
        all.push(...page.items);
        cursor = page.nextCursor;
      } while (cursor);
      return all;
    } catch (error) {
      const hasChanged = error instanceof BackendError && error.code === "announcements_changed";
      if (hasChanged && attempt < ATTEMPTS) return this.#fetchAll(attempt + 1);
      throw error;
    }
  }
}
