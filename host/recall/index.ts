export { readRecallCandidate } from "./candidate.ts";
export { isNameable } from "./nameable.ts";
export { countDomains, recall, recallAside } from "./recall-aside.ts";
export type {
  RecallEnvironment,
  RecallRequest,
  RecallTarget,
  SemanticCandidate,
  SemanticRecallResult,
} from "./request.ts";
export { retrievalUnits, type Passage } from "./retrieval-units.ts";
export { runRecall, type RecallResult } from "./run-recall.ts";
export { searchSemanticRecall, startSemanticRetrieval } from "./semantic/services.ts";
export type { RetrievalOptions, SemanticRetrieval } from "./semantic/semantic-retrieval.ts";
export { VectorTable } from "./semantic/vector-table.ts";
export { createLocalEmbedder, type LocalEmbedder } from "./embeddings/embedder.ts";
export {
  cachedMemberVectors,
  cosineSimilarity,
  embedSemanticMembers,
  type MemberText,
} from "./embeddings/member-vectors.ts";
export {
  EMBEDDING_DIMENSIONS,
  EMBEDDING_MODEL_REVISION,
  EMBEDDING_REVISION,
  setModelFiles,
  type ModelFile,
} from "./embeddings/model.ts";
export { embeddingCacheDirectory, prepareEmbeddingAssets } from "./embeddings/model-folder.ts";
