/** The vector of one node or event, kept so that the same text is never embedded twice. */
export type CachedEmbedding = {
  /** Chosen by the caller from everything the vector depends on. */
  cacheKey: string;
  modelId: string;
  modelRevision: string;
  contentKind: "node" | "event";
  contentId: string;
  contentVersion: string;
  policyVersion: string;
  textHash: string;
  dimensions: number;
  vector: number[];
  createdAt: string;
};
