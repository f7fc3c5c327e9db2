import type { SessionAuth } from "#tools";

/** A session that may do everything and has a run in which the user said this. */
export function sampleSession(said = "", members: Partial<SessionAuth> = {}): SessionAuth {
  const messageId = "message";
  return {
    sessionId: "session",
    currentRunId: () => "run",
    currentUserMessage: () => ({ messageId, text: said }),
    currentRunReadSet: () => ({
      libraryId: null,
      revision: -1,
      nodeIds: new Set(),
      eventIds: new Set(),
      chunkIds: new Set(),
      evidenceIds: new Set(),
      sourceIds: new Set(),
      opaque: false,
    }),
    scopes: () => ["memory.read", "memory.write", "memory.manage"],
    allowSoftOnly: () => false,
    findUserText(text) {
      const start = said.indexOf(text);
      return start < 0 ? [] : [{ messageId, span: [start, start + text.length] }];
    },
    resolveUserText: () => ({ text: said, messageId, span: [0, said.length] }),
    ingestDenied: () => null,
    hasAuthorization: () => "granted",
    ...members,
  };
}
