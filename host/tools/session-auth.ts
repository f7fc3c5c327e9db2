import type { CleanEngine } from "#api";
import type { AttachmentId, AttachmentKind } from "#harness";
import type { IngestTextSource, MemoryToolName } from "#memory-tools";
import type { MemoryScope } from "#vocabulary";

/** A stretch of a user message, in UTF-16 units; the end is not part of it. */
export type UserTextHit = { messageId: string; span: [start: number, end: number] };

/** What the model pointed at in a user message, as it stands there. */
export type ResolvedUserText = UserTextHit & {
  text: string;
  /** Instructions around the text that were left out. */
  trimmed?: { head?: string; tail?: string };
};

/** "auto": the session's mode runs such calls without asking; nobody has confirmed this one. */
export type AuthorizationVerdict = "granted" | "auto" | "none";

/** A file that was sent with a message of the session. */
export type SessionAttachment = {
  attachmentId: AttachmentId;
  name: string;
  mime: string;
  size: number;
  kind: AttachmentKind;
  /** The stored file itself. */
  path: string;
  /** The text that was extracted from it. */
  textPath: string | null;
};

/** Everything that a session, or one of its runs, has read of the memory. */
export type MemoryReadSet = {
  libraryId: string | null;
  /** The highest revision seen; -1 when nothing was read. */
  revision: number;
  nodeIds: Set<string>;
  eventIds: Set<string>;
  chunkIds: Set<string>;
  evidenceIds: Set<string>;
  sourceIds: Set<string>;
  /** A result could not be understood: the set counts as touching everything. */
  opaque: boolean;
};

/**
 * Who an agent session is to the memory tools. Every member reads the session when it is called, so a
 * change of its mode or its switches holds for the very next call.
 */
export interface SessionAuth {
  readonly sessionId: string;
  /** Null when no run is running. */
  currentRunId(): string | null;
  /** The latest message of the user in the running run. */
  currentUserMessage(): { messageId: string; text: string } | null;
  currentRunReadSet(): MemoryReadSet;
  scopes(): MemoryScope[];
  /** The user lets this session see sensitive memories. */
  allowSoftOnly(): boolean;
  /** Where the user wrote this text in the session: the first three places. */
  findUserText(text: string): UserTextHit[];
  resolveUserText(source: IngestTextSource): ResolvedUserText | null;
  /** Why nothing may be saved, when the user has said so. */
  ingestDenied(input: { source?: IngestTextSource | undefined }): string | null;
  hasAuthorization(call: { tool: MemoryToolName; input: unknown }): AuthorizationVerdict;
  /** The conversation in short, as background for reading a file. */
  ingestContext?(): string;
  /** By its id, its name or one of its paths. */
  resolveAttachment?(pathOrId: string): SessionAttachment | null;
  /** Which model organises what the session saves; null for the default. */
  cleanEngine?(): CleanEngine | null;
}

/** The session that a memory token belongs to. */
export type SessionResolver = (token: string) => SessionAuth | null;

let resolver: SessionResolver | null = null;

/** Null when no sessions are open. */
export function setSessionResolver(resolve: SessionResolver | null): void {
  resolver = resolve;
}

export function resolveSessionToken(token: string): SessionAuth | null {
  return resolver?.(token) ?? null;
}
