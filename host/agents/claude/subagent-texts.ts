import type { SessionSink } from "#sessions";

/** The shortest time between two events of one sub-agent: each sends its whole tool row to the window again. */
const PAUSE_MS = 250;

/** Passes on what sub-agents say; texts that follow each other closely go as one. */
export class SubagentTexts {
  readonly #sink: Pick<SessionSink, "emit">;
  /** The sub-agents that are in their pause, by the id of the call that started them. */
  readonly #pauses = new Map<string, { timer: NodeJS.Timeout; texts: string[] }>();

  constructor(sink: Pick<SessionSink, "emit">) {
    this.#sink = sink;
  }

  add(callId: string, text: string): void {
    const pause = this.#pauses.get(callId);
    if (pause) {
      pause.texts.push(text);
      return;
    }
    const timer = setTimeout(() => {
      const waiting = this.#endPause(callId);
      if (waiting) this.add(callId, waiting);
    }, PAUSE_MS);
    this.#pauses.set(callId, { timer, texts: [] });
    this.#emit(callId, text);
  }

  /** Passes on at once what still waits, of one sub-agent or of all. */
  flush(callIds: string[] = [...this.#pauses.keys()]): void {
    for (const callId of callIds) {
      const waiting = this.#endPause(callId);
      if (waiting) this.#emit(callId, waiting);
    }
  }

  #endPause(callId: string): string | undefined {
    const pause = this.#pauses.get(callId);
    clearTimeout(pause?.timer);
    this.#pauses.delete(callId);
    return pause?.texts.join("\n\n");
  }

  #emit(parentToolUseId: string, text: string): void {
    this.#sink.emit({ type: "ext/claude/subagent", data: { parentToolUseId, text } });
  }
}
