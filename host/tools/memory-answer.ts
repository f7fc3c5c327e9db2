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
