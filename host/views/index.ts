export { canApplyToSource, claimsAndEvidence, type ClaimsAndEvidence } from "./claims.ts";
export { namedImpact } from "./deletion-impact.ts";
export {
  confirmedWords,
  dictionaryCardFor,
  dictionaryCardsFor,
  dictionaryQuestions,
} from "./dictionary-cards.ts";
export { exportText } from "./export.ts";
export { toGraphEdge, toGraphNode } from "./graph-items.ts";
export { mergeQueue } from "./merge-queue.ts";
export { memoryAnchors, nameResolver, type NodeNames } from "./node-names.ts";
export { recordActivity } from "./record-activity.ts";
export { bodyChunk, bodyPage, sourceDetail } from "./record-detail.ts";
export { sourceListItems } from "./record-items.ts";
export { recordProgress } from "./record-progress.ts";
export { displayTitle } from "./record-title.ts";
export { runItem } from "./run-item.ts";
export { toTimelineItem } from "./timeline-item.ts";
export { openQuestion, type OpenQuestion } from "./graph/reviews.ts";
export { visibleNode } from "./graph/shown.ts";
export { graphThread, recordsThread, timelineThread } from "./threads.ts";
