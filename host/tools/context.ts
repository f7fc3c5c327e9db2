import type { SqliteStoreImpl } from "#store";
import type { MemoryScope } from "#vocabulary";
import type { SessionAuth } from "./session-auth.ts";

/** On whose behalf a tool is called; made anew for each call. */
export type MemoryToolContext = {
  userId: string;
  store: SqliteStoreImpl;
  /** Null for a call of the program itself and of outside tools. */
  session: SessionAuth | null;
  /** The grant of a tool outside the program. */
  external?: ExternalCaller | undefined;
  /** The agent's run that made the call. */
  runId?: string | undefined;
  signal?: AbortSignal | undefined;
};

export type ExternalCaller = {
  client: "claude" | "codex";
  /** The id of the grant. */
  clientId: string;
  scopes: MemoryScope[];
};
