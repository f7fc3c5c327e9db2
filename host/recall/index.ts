export { readRecallCandidate } from "./candidate.ts";
export { isNameable } from "./nameable.ts";
export type {
  RecallEnvironment,
  RecallRequest,
  RecallTarget,
  SemanticCandidate,
  SemanticRecallResult,
} from "./request.ts";
export { retrievalUnits, type Passage } from "./retrieval-units.ts";
export { runRecall, type RecallResult } from "./run-recall.ts";
export { searchSemanticRecall, type SemanticSearch } from "./semantic-search.ts";
