/*
 * Holds one chat in a store and feeds it to whoever subscribes through the shared harness object.
 * run and item turn a change into an event and pass it to #tell, which updates the store and then
 * hands the event to the listener; say uses both, and sends deltas between them, to play a
 * streamed answer. There is room for one listener, so a later subscriber takes the events over
 * from an earlier one.
 */
import { Snapshot, TranscriptItem, type UiEvent } from "#harness";
import { harness, SnapshotStore } from "#window/lib";

const counters =
  "runs userMessages assistantMessages toolCalls approvals inputTokens outputTokens costUsd cacheReadTokens cacheWriteTokens reasoningTokens";
const idle = {
  runId: null,
  status: "idle",
  startedAt: null,
  endedAt: null,
  error: null,
  pendingApprovals: [],
  pendingSteers: [],
  queued: [],
};

/** Takes the place of the chat service: one chat that the page moves by itself. */
export class SampleHarness {
  readonly #chat = new SnapshotStore();
  #listener: (event: UiEvent) => void = () => {};

  constructor(transcript: TranscriptItem[]) {
    const snapshot = Snapshot.parse({
      sessionId: "sample",
      revision: 1,
      header: {
        sessionId: "sample",
        provider: "kestrilon",
        cwd: "/",
        model: null,
        modeId: "ask",
        externalRef: null,
        title: null,
        createdAt: 1,
        updatedAt: 1,
      },
      transcript: [],
      run: idle,
      stats: Object.fromEntries(counters.split(" ").map((name) => [name, 0])),
    });
    // The transcript is put in after the parse, so its items aren't checked here.
    this.#chat.apply({ type: "snapshot", snapshot: { ...snapshot, transcript } });
    harness.subscribe = (_, { onEvent }) => {
      this.#listener = onEvent;
      // Deferred so that the caller has its unsubscribe function before the first event. The
      // snapshot is read at that moment and so holds whatever was told in between.
      queueMicrotask(() => onEvent({ type: "snapshot", snapshot: this.#chat.snapshot! }));
      return () => {};
    };
  }

  #tell(event: UiEvent): void {
    this.#chat.apply(event);
    this.#listener(event);
  }

  /**
   * Lays the change over the current run: a new status leaves approvals and queue as they were.
   */
  run(change: Partial<Snapshot["run"]>): void {
    this.#tell({
      type: "run_updated",
      revision: 1,
      run: { ...this.#chat.snapshot!.run, ...change },
    });
  }

  item(item: unknown): void {
    this.#tell({ type: "item_updated", revision: 1, item: TranscriptItem.parse(item) });
  }

  /** Says a text piece by piece, some times a second. */
  async say(id: string, text: string, perSecond: number): Promise<void> {
    const item = { kind: "assistant", id, runId: "run", ts: 1, reasoning: null };
    this.run({ status: "running" });
    this.item({ ...item, text: "", status: "streaming" });
    const itemId = TranscriptItem.parse({ ...item, text: "", status: "streaming" }).id;
    // The class [^] matches line breaks too, so none are lost: "abcdefghij" becomes abcd, efgh,
    // ij. Empty text matches nothing and gives no pieces.
    const pieces = text.match(/[^]{1,4}/g) ?? [];
    await new Promise<void>((done) => {
      const timer = setInterval(() => {
        const delta = pieces.shift();
        if (delta !== undefined) {
          this.#tell({ type: "delta", revision: 1, itemId, field: "text", delta });
          return;
        }
        // Reached one tick after the last piece: at 50 a second, three pieces end after about 80
        // ms.
        clearInterval(timer);
        done();
      }, 1000 / perSecond);
    });
    this.item({ ...item, text, status: "done" });
    this.run({ status: "completed" });
  }
}
