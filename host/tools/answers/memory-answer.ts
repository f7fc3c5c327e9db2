import { USAGE_PREFIX } from "#managing";
import { withMemoryTx, withWriteOrigin } from "#memory";
import { nowIso, type SqliteStoreImpl } from "#store";
import { completeDiscoveryAnswer, discardDiscoveryAnswer, recordAttention } from "#topics";

/** An agent's run has ended; what it answered, and what it had read for that. */
export type MemoryAnswerNotice = {
  sessionId: string;
  runId: string;
  status: "completed" | "failed" | "interrupted";
  /** The last final message of the assistant; empty when there is none. */
  messageId: string;
  answerText: string;
  readNodeIds: string[];
  readEvidenceIds: string[];
};

/** Draws from an answer what it says about the memories that were read for it. */
export async function recordMemoryAnswer(
  { store }: { store: SqliteStoreImpl },
  notice: MemoryAnswerNotice,
): Promise<void> {
  const { sessionId, runId, status, messageId, answerText } = notice;
  withWriteOrigin({ sessionId, runId }, () => {
    if (status !== "completed" || !answerText || !messageId) {
      discardDiscoveryAnswer(store, { sessionId, runId });
      return;
    }
    completeDiscoveryAnswer(store, {
      sessionId,
      runId,
      messageId,
      answerText,
      readNodeIds: new Set(notice.readNodeIds),
      readEvidenceIds: new Set(notice.readEvidenceIds),
    });
    recordCitedMemories(store, notice);
    const nodeIds = entitiesIn(store, notice);
    if (nodeIds.length === 0) return;
    const eventKey = `answer:${sessionId}:${runId}`;
    const attention = { eventKey, nodeIds, kind: "research", occurredAt: nowIso() } as const;
    recordAttention(store, { ...attention, sessionId, runId });
  });
}

/** Remembers the events whose evidence the answer cites. A mark counts only where the run had read it. */
function recordCitedMemories(store: SqliteStoreImpl, notice: MemoryAnswerNotice): void {
  const { sessionId, runId, answerText, readEvidenceIds } = notice;
  const cited = readEvidenceIds.filter((id) => answerText.includes(`[[ev:${id}]]`));
  const evidence = [...store.evidence.getMany(cited).values()];
  const eventIds = evidence
    .filter(({ memoryKind, status }) => memoryKind === "event" && status === "active")
    .map(({ memoryId }) => memoryId);
  if (eventIds.length === 0) return;
  withMemoryTx(store, "memory:answer-citation", (changes) => {
    const at = nowIso();
    for (const eventId of new Set(eventIds)) {
      const usage = { eventId, signal: "cited", at };
      store.settings.set(`${USAGE_PREFIX}${sessionId}:${runId}:${eventId}`, usage);
    }
    changes.add({ eventIds });
  });
}

/** The entities among what was read and then named in the answer, and those that it is about. */
function entitiesIn(
  store: SqliteStoreImpl,
  { readNodeIds, answerText }: MemoryAnswerNotice,
): string[] {
  const named = [...store.graph.getNodes(readNodeIds).values()].filter(
    ({ visibility, callPolicy, name }) =>
      visibility !== "hidden" &&
      callPolicy !== "restricted" &&
      name !== "" &&
      answerText.includes(name),
  );
  const entities = named.flatMap(({ nodeId, assetClass, aboutEntityIds }) =>
    assetClass === "entity" ? [nodeId, ...aboutEntityIds] : aboutEntityIds,
  );
  return [...new Set(entities)];
}
