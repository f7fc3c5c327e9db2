import { nowIso, type QuotedSpan, type SqliteStoreImpl } from "#store";
import type { RecallPurpose } from "#vocabulary";

/** Who reads, and what for. It is built anew for each read, so that policy changes count at once. */
export type HitContext = {
  store: SqliteStoreImpl;
  purpose: RecallPurpose;
  /** Sensitive material may be shown; never to an outside tool. */
  allowSoftOnly: boolean;
  /** The reader is a tool outside the program. */
  external?: boolean;
  /** What the calling session itself deposited may be shown. */
  includeCurrentSession: boolean;
  /** Memories valid until an earlier time have expired. */
  now: string;
  /** The sources that the calling session deposited. */
  sessionSourceIds: ReadonlySet<string>;
  /** The library's revision when the read began. */
  revision: number;
  /** Of each chunk that was asked for, the quotes that are withheld from this reader: none, if it may be read. */
  withheldQuotes: Map<string, readonly QuotedSpan[]>;
  /** Of each saved chat that was asked for, where the first of them stands: nowhere, if all are credentials. */
  firstWithheld: Map<string, number | null>;
};

export type ReadEnvironment = {
  store: SqliteStoreImpl;
  sessionId: string | null;
  allowSoftOnly: boolean;
  external?: boolean;
  now?: string;
};

export function hitContext(
  { store, sessionId, allowSoftOnly, external = false, now = nowIso() }: ReadEnvironment,
  purpose: RecallPurpose,
  includeCurrentSession: boolean,
): HitContext {
  return {
    store,
    purpose,
    allowSoftOnly,
    external,
    includeCurrentSession,
    now,
    sessionSourceIds: new Set(sessionId === null ? [] : store.sources.listIdsBySession(sessionId)),
    revision: store.changes.currentRevision(),
    withheldQuotes: new Map(),
    firstWithheld: new Map(),
  };
}

/** Purposes that ask where something comes from, and so also see what is not or no longer in force. */
export function isLookup(purpose: RecallPurpose): boolean {
  return purpose === "source_lookup" || purpose === "history";
}

/** An outside tool gets nothing sensitive, whatever marks it as such. */
export function withholdsSensitive({ external, allowSoftOnly }: HitContext): boolean {
  return external === true && !allowSoftOnly;
}
