import type { RecallEnvironment, RecallRequest, SemanticRecallResult } from "./request.ts";

/** Looks for memories by their meaning. Never throws: what it can't do is said by its status. */
export type SemanticSearch = (
  environment: RecallEnvironment,
  request: RecallRequest,
  signal?: AbortSignal,
) => Promise<SemanticRecallResult>;

/** There is no index of meanings yet: recall goes by names and words alone. */
export const searchSemanticRecall: SemanticSearch = async () => ({
  searched: false,
  status: "unavailable",
  candidates: [],
});
