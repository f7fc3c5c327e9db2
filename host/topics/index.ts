export { entityAttention, type AttentionOptions } from "./attention/entity-attention.ts";
export { setEntityFamily } from "./attention/family.ts";
export { mentionsIn, type Mention, type NamedEntity } from "./attention/mentions.ts";
export { recordAttention, type AttentionEvent } from "./attention/record-attention.ts";
export { CANDIDATES, type SemanticCandidate } from "./clustering/candidates.ts";
export {
  decideDiscovery,
  discoveryById,
  listDiscoveries,
  removeDiscovery,
} from "./discovery/discoveries.ts";
export {
  completeDiscoveryAnswer,
  discardDiscoveryAnswer,
  stageDiscovery,
} from "./discovery/staging.ts";
export { governReferenceEdge, supported } from "./governance/govern-reference.ts";
export { governTopic, splitOff, type TopicOperation } from "./governance/govern-topic.ts";
export { GraphLinkError } from "./graph-link-error.ts";
export { isOriginalCitation } from "./hierarchy/citation.ts";
export { materializeSemanticTopic } from "./hierarchy/materialize.ts";
export { budgetChars, DEFAULT_HIERARCHY_RULES, type HierarchyRules } from "./hierarchy/rules.ts";
export { topicState, type TopicComposition, type TopicState } from "./hierarchy/topic-state.ts";
export {
  buildHierarchyView,
  shownTopic,
  type HierarchyTopic,
  type HierarchyView,
  type ShownTopic,
} from "./hierarchy/view.ts";
export { memberKey } from "./member-refs.ts";
export { participantOf, type Participant, type ParticipantClaim } from "./participant.ts";
export { gateContext } from "./read-context.ts";
export {
  pairKeyOf,
  rejectInference,
  reprojectOrDropEdge,
  retireContributions,
} from "./reject-inference.ts";
export {
  readSemanticMembers,
  semanticTopicFingerprint,
  type Composition,
  type SemanticMember,
} from "./semantic-members.ts";
export { previewSemanticHierarchy, shownTopicIds } from "./topics-thread.ts";
export { reconcileDeletedMembers } from "./upkeep/deleted-members.ts";
export { reconcileHierarchyAfterIngest, reconcileWhenIdle } from "./upkeep/job.ts";
export { reconcileMergedNode } from "./upkeep/merged-node.ts";
export { startGraphMaintenance } from "./upkeep/maintenance.ts";
export { runSemanticHierarchy } from "./upkeep/operation.ts";
export {
  holdHierarchyWork,
  isSemanticHierarchyRunning,
  semanticHierarchyStatus,
} from "./upkeep/work.ts";
