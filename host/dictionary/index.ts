export { confirmWord, forgetWord, rejectWord } from "./answer.ts";
export { consolidateJob, type ConsolidationOutcome } from "./consolidate-job.ts";
export { dictionaryReview, type DictionaryReview, type ReviewQuery } from "./review.ts";
export {
  groupByTerm,
  mergeCandidates,
  termKey,
  type MergedCandidate,
  type TermGroup,
} from "./term-groups.ts";
