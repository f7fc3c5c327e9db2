import type { MemoryRefs, SessionEvent, SessionEventOf } from "#harness";
import type { LiveSession } from "./manager/live-session.ts";

/** Who a session is to the memory tools. */
export type SessionAuth = unknown;

/** What one loaded session has to do with the memory library. */
export interface SessionMemory {
  readonly token: string;
  readonly auth: SessionAuth;
  /** Follows every stored event in the log's order, from the first; `softOnly` as it was before the event. */
  fold(event: SessionEvent, softOnly: boolean): void;
  /** The log was folded, and what an exit had left open is closed. */
  loaded(): void;
  /** What a tool's result shows of the memory; null when the tool reads none. */
  refsOf(result: { callId: string; output: unknown }): MemoryRefs | null;
  /** The running run has ended with this event. */
  runEnded(event: RunEndEvent): void;
  /** The session is no longer loaded. */
  close(): void;
}

export type RunEndEvent = SessionEventOf<"run/completed" | "run/failed" | "run/interrupted">;

export type OpenSessionMemory = (session: LiveSession) => SessionMemory;

/** A session without a memory library. */
export const noMemory: OpenSessionMemory = () => ({
  token: "",
  auth: null,
  fold() {},
  loaded() {},
  refsOf: () => null,
  runEnded() {},
  close() {},
});
