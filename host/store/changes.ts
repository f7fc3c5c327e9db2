/** What one memory transaction touched; each id stands once. */
export type ChangedIds = {
  nodeIds: string[];
  edgeIds: string[];
  eventIds: string[];
  chunkIds: string[];
  evidenceIds: string[];
  sourceIds: string[];
};

export type ChangeRecord = { revision: number; changed: ChangedIds; reason: string; at: string };
