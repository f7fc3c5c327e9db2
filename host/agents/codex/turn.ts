import type { ItemId, RunId } from "#harness";
import { settlesWithin, type SessionSink } from "#sessions";
import { fieldsOf, listOf, textOf } from "#text";
import type { Fields } from "./app-server.ts";
import type { Thread } from "./thread.ts";
import { translateCodexNotification } from "./translation.ts";

/** How long ending the commands of an interrupted turn may take. */
const CLEAN_UP_MS = 2000;

const textIn = (input: unknown) =>
  listOf(input)
    .map(fieldsOf)
    .find(({ type }) => type === "text")?.text;

/** One run on Codex. */
export class Turn {
  readonly runId: RunId;
  readonly #sink: SessionSink;
  readonly #over = new AbortController();
  /** Resolves when Codex has named the turn; to null when the run ended without one. */
  readonly #started = Promise.withResolvers<{ thread: Thread; id: string } | null>();
  /** By turn id: a turn's completion may be handled before the answer that tells its id. */
  readonly #completions = new Map<unknown, PromiseWithResolvers<Fields>>();
  /** Steering messages that Codex has accepted and the model has not got yet. */
  readonly #steers = new Set<{ text: unknown; onReceived(): void }>();
  /** What has streamed of the replies that are not finished. */
  readonly #replies = new Map<ItemId, { text: string; reasoning: string }>();

  constructor(runId: RunId, sink: SessionSink) {
    this.runId = runId;
    this.#sink = sink;
  }

  /** Fires when the run is over. */
  get signal(): AbortSignal {
    return this.#over.signal;
  }

  /** Resolves to Codex's record of the ended turn. */
  async carryOut(thread: Thread, params: Fields, stop: AbortSignal) {
    const { client, id: threadId } = thread;
    const answer = await client.request("turn/start", { threadId, ...params });
    const id = textOf(fieldsOf(answer.turn).id);
    if (!id) throw new Error("turn/start 没有返回 turn.id");
    this.#started.resolve({ thread, id });
    const interrupt = () => {
      client.request("turn/interrupt", { threadId, turnId: id }).catch(() => {});
    };
    if (stop.aborted) interrupt();
    else stop.addEventListener("abort", interrupt, { signal: this.signal });

    const ended = await Promise.race([this.#completionOf(id).promise, client.closed]);
    if (ended instanceof Error) throw ended;
    // An interrupt leaves a running command alive.
    if (ended.status === "interrupted") {
      const cleaning = client.request("thread/backgroundTerminals/clean", { threadId });
      await settlesWithin(cleaning, CLEAN_UP_MS);
    }
    return { id, status: ended.status, error: textOf(fieldsOf(ended.error).message) };
  }

  /** Hands more input to the turn; fails when the turn is over. */
  async steer(input: Fields[], onReceived: () => void): Promise<void> {
    const started = await this.#started.promise;
    if (!started || this.signal.aborted) throw new Error("没有进行中的 turn");
    const { client, id: threadId } = started.thread;
    this.#steers.add({ text: textIn(input), onReceived });
    await client.request("turn/steer", { threadId, input, expectedTurnId: started.id });
  }

  follow(method: string, params: Fields): void {
    const item = fieldsOf(params.item);
    if (method === "turn/completed") {
      const turn = fieldsOf(params.turn);
      this.#completionOf(turn.id).resolve(turn);
    } else if (item.type === "userMessage") this.#received(textIn(item.content));
    else if (method === "item/completed") this.#replies.delete(item.id as ItemId);
    const sink = { emit: this.#sink.emit.bind(this.#sink), delta: this.#delta };
    translateCodexNotification(method, params, { runId: this.runId, sink });
  }

  end(): void {
    this.#started.resolve(null);
    this.#over.abort();
  }

  #completionOf(id: unknown): PromiseWithResolvers<Fields> {
    return this.#completions.getOrInsertComputed(id, () => Promise.withResolvers());
  }

  readonly #delta: SessionSink["delta"] = (itemId, field, text) => {
    this.#replies.getOrInsert(itemId, { text: "", reasoning: "" })[field] += text;
    this.#sink.delta(itemId, field, text);
  };

  #received(text: unknown): void {
    const steer = this.#steers.values().find((sent) => sent.text === text);
    if (!steer) return;
    this.#steers.delete(steer);
    // A steering message cuts the reply in progress, which Codex then never finishes.
    for (const [itemId, { text, reasoning }] of this.#replies) {
      const reply = { runId: this.runId, itemId, text, reasoning: reasoning || null };
      this.#sink.emit({ type: "message/assistant", ...reply, interrupted: true });
    }
    this.#replies.clear();
    steer.onReceived();
  }
}
