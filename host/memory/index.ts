export { anchorKeyOf } from "./anchor.ts";
export { CALL_POLICY_RANK, tighterPolicy } from "./call-policy.ts";
export { ChangeAccumulator } from "./changes.ts";
export { coveredBy } from "./coverage.ts";
export {
  callPolicyForText,
  scanCredentials,
  type CredentialHit,
  type CredentialKind,
} from "./credentials.ts";
export {
  nodeCandidateKey,
  ownAliases,
  resolveEntity,
  type EntityMention,
  type EntityResolution,
} from "./entity-identity.ts";
export {
  emitIngestJobRecorded,
  emitIngestRecorded,
  emitLibraryRebuilt,
  emitMemoryChanged,
  emitMemoryCleared,
  emitProcessingFinished,
  onIngestJobRecorded,
  onIngestRecorded,
  onLibraryRebuilt,
  onMemoryChanged,
  onMemoryCleared,
  onProcessingFinished,
  type IngestJobRecordedNotice,
  type IngestRecordedNotice,
  type MemoryChangedEvent,
  type ProcessingFinishedNotice,
} from "./notices.ts";
export { assistantRecallable } from "./projection/assistant-recallable.ts";
export {
  BEHAVIOR_RULES_VERSION,
  DISCOVERY_RULES_VERSION,
  GROWTH_RULES_VERSION,
  isBehaviorContribution,
  isGraphDiscoveryContribution,
  isGraphGrowthContribution,
  isGraphLinkContribution,
} from "./projection/audits.ts";
export { statementOf } from "./projection/claims.ts";
export { correctedContributions } from "./projection/corrections.ts";
export { project, projectClaims, TERMINAL } from "./projection/project.ts";
export type {
  ProjectedClaim,
  ProjectedFields,
  Projection,
  ProjectionInput,
} from "./projection/projection.ts";
export { resolveEvidenceLevel } from "./quotes/evidence-level.ts";
export type { QuoteLocation, QuotePart, Span } from "./quotes/location.ts";
export { locateQuote, quoteLocator, type ChunkText } from "./quotes/locate-quote.ts";
export { samePassage } from "./quotes/same-passage.ts";
export {
  referenceDecisionFor,
  referenceDecisionKey,
  type EdgeEnds,
  type ReferenceDecision,
} from "./reference-decision.ts";
export { reproject, reprojectMany } from "./reproject.ts";
export { DEFAULT_SCOPE } from "./rows/reprojection.ts";
export { withMemoryTx, type MemoryTxResult } from "./transaction.ts";
export { currentWriteOrigin, withWriteOrigin, type WriteOrigin } from "./write-origin.ts";
export { graphLinkOf, inferenceInfoOf } from "./projection/graph-link.ts";
