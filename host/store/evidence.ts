import type {
  EvidenceKind,
  EvidenceStatus,
  MatchStatus,
  MemoryKind,
  SpeakerRole,
} from "#vocabulary";

/** What backs a contribution: a quote, a user's action or an inference. */
export type EvidenceRecord = {
  evidenceId: string;
  kind: EvidenceKind;
  memoryKind: MemoryKind;
  memoryId: string;
  contribId: string;
  /** The library revision that wrote it, or 0. */
  memoryRevision: number;
  sourceId: string | null;
  contentVersion: number | null;
  chunkId: string | null;
  /** Start and end (exclusive) in the chunk's text, in UTF-16 code units. */
  span: [start: number, end: number] | null;
  quote: string | null;
  matchStatus: MatchStatus;
  speakerRole: SpeakerRole;
  /** The recorded operation behind a user's action. */
  snapshotId: string | null;
  status: EvidenceStatus;
  createdAt: string;
};
