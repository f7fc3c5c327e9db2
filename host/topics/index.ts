export { GraphLinkError } from "./graph-link-error.ts";
export { graphLinkOf, inferenceInfoOf } from "./graph-link.ts";
export { budgetChars, DEFAULT_HIERARCHY_RULES, type HierarchyRules } from "./hierarchy-rules.ts";
export { participantOf, type Participant, type ParticipantClaim } from "./participant.ts";
export { gateContext } from "./read-context.ts";
export {
  pairKeyOf,
  rejectInference,
  reprojectOrDropEdge,
  retireContributions,
} from "./reject-inference.ts";
export {
  memberKey,
  readSemanticMembers,
  semanticTopicFingerprint,
  type Composition,
  type SemanticMember,
} from "./semantic-members.ts";
