import type { PlovikConnectorStatus } from "#api";
import { nowIso } from "#store";
import type { ImportDelivery } from "./options.ts";
import { goneStatus, MAX_PENDING_ACKS, note, safeFailure, type Stored } from "./protocol.ts";
import type { PlovikService } from "./service.ts";

const MAX_GONE_IDS = 1000;

/** What the status tells of the deliveries. */
export type Reception = Pick<PlovikConnectorStatus, "lastReceivedAt" | "lastError" | "gone">;

interface Connection {
  service: PlovikService;
  signal: AbortSignal;
  stored: Stored;
  persist: () => Promise<void>;
  importDelivery: ImportDelivery;
  reception: Reception;
}

/** Fetches what waits at the service, one delivery at a time, and acknowledges what is safe here. */
export class Receiver {
  readonly #connection: Connection;
  readonly #goneIds = new Set<string>();
  #isRunning = false;
  #isWanted = false;
  /** Nothing has failed in this pass. */
  #isSound = true;

  constructor(connection: Connection) {
    this.#connection = connection;
  }

  /** Starts a pass. Calls during a pass lead to one more after it. Never fails. */
  async reconcile(): Promise<void> {
    this.#isWanted = true;
    if (this.#isRunning) return;
    this.#isRunning = true;
    while (this.#isWanted && !this.#connection.signal.aborted) {
      this.#isWanted = false;
      this.#isSound = true;
      await this.#pass().catch((error: unknown) => this.#failed("receive", error));
      const { signal, reception } = this.#connection;
      // An earlier error is cleared as soon as a pass succeeds: the next meeting may be days away.
      if (this.#isSound && !signal.aborted) reception.lastError = null;
    }
    this.#isRunning = false;
  }

  async #pass(): Promise<void> {
    const { service, signal, stored } = this.#connection;
    // One that the service keeps refusing must not hold up new meetings.
    for (const id of stored.pendingAcks) {
      signal.throwIfAborted();
      await this.#acknowledge(id).catch((error: unknown) => this.#failed("ack", error));
    }
    const cursors = new Set<string>();
    let cursor: string | null | undefined;
    do {
      const page = await service.list(cursor);
      for (const { id } of page.items) {
        signal.throwIfAborted();
        if (!this.#goneIds.has(id)) await this.#receive(id);
      }
      cursor = page.nextCursor;
      if (cursor && cursors.has(cursor)) throw new Error("Repeated cursor");
      if (cursor) cursors.add(cursor);
    } while (cursor);
  }

  async #receive(id: string): Promise<void> {
    const { service, signal, stored, persist, importDelivery, reception } = this.#connection;
    let stage = "manifest";
    try {
      const meeting = await service.delivery(id);
      stage = "import";
      const { durable } = await importDelivery(meeting, signal);
      if (!durable) throw new Error("Import not durable");
      stage = "ack_persist";
      // An id that is dropped comes again, as a duplicate.
      stored.pendingAcks = [...new Set([...stored.pendingAcks, id])].slice(-MAX_PENDING_ACKS);
      await persist();
      stage = "ack";
      await this.#acknowledge(id);
      signal.throwIfAborted();
      reception.lastReceivedAt = nowIso();
      reception.lastError = null;
    } catch (error) {
      const status = stage === "manifest" ? goneStatus(error) : null;
      if (status) this.#recordGone(id, status);
      else this.#failed(stage, error);
    }
  }

  async #acknowledge(id: string): Promise<void> {
    const { service, stored, persist } = this.#connection;
    await service.acknowledge(id);
    stored.pendingAcks = stored.pendingAcks.filter((other) => other !== id);
    await persist();
  }

  #recordGone(id: string, status: number): void {
    const { reception } = this.#connection;
    const [oldest] = this.#goneIds;
    if (this.#goneIds.size >= MAX_GONE_IDS) this.#goneIds.delete(oldest!);
    this.#goneIds.add(id);
    reception.gone = { count: reception.gone.count + 1, lastId: id, lastAt: nowIso() };
    note(`delivery_gone:http_${status}`, id);
  }

  #failed(stage: string, error: unknown): void {
    const { signal, reception } = this.#connection;
    this.#isSound = false;
    if (signal.aborted) return;
    reception.lastError = `${stage}:${safeFailure(error)}`;
    note(reception.lastError);
  }
}
