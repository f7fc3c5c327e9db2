export { confirmAttribution, type AttributionInput } from "./corrections/attribution.ts";
export { confirmEventSubject, type EventSubjectInput } from "./corrections/event-subject.ts";
export { correctEvidence, type EvidenceInput } from "./corrections/evidence.ts";
export {
  reclassifyMemory,
  type ReclassifiedRef,
  type ReclassifyInput,
} from "./corrections/reclassify.ts";
export { restrictEvent, updateEvent, type EventEdit, type EventPatch } from "./edit-event.ts";
export { editedDate } from "./edited-date.ts";
export {
  attitudeKey,
  endReplacedViews,
  recordAttitude,
  type AttitudeInput,
  type CurrentAttitude,
} from "./judgements/attitude.ts";
export {
  FLOW_PRESENTATION,
  markMemoryMaterial,
  memoryPresentations,
  USAGE_PREFIX,
  type Presentation,
} from "./judgements/presentation.ts";
export { setVerification } from "./judgements/verification.ts";
export {
  managementContext,
  ManagementRefusal,
  type ExternalAuthorization,
  type IntentProof,
  type ManagementContext,
  type ManagementInput,
} from "./management.ts";
export { confirmDictionaryEntry } from "./merging/confirm-dictionary-entry.ts";
export {
  evidenceAfterMerge,
  setMergedNodeReconciler,
  type MergedNode,
} from "./merging/merged-node.ts";
export { decideMerge, mergePair, type MergeResult } from "./merging/decide-merge.ts";
export { joinEntities, type JoinInput } from "./merging/join-entities.ts";
export {
  ATTENTION_PREFIX,
  FAMILY_PREFIX,
  familyRecordOf,
  type FamilyRecord,
} from "./merging/entity-marks.ts";
export {
  applyUserOperation,
  type NodeOperation,
  type NodePatch,
  type OperationResult,
} from "./operate-node.ts";
export {
  deleteMemorySources,
  type SourceDeletionInput,
  type SourceDeletionResult,
} from "./removal/delete-sources.ts";
export {
  setDeletedMembersReconciler,
  type DeletedMembers,
  type ReconcileDeletedMembers,
} from "./removal/deleted-members.ts";
export { redactSpan, type RedactionTarget } from "./removal/redact.ts";
export { redactText, TOMBSTONE } from "./removal/tombstone.ts";
export { directional, type SignalKind } from "./signals/directional.ts";
export {
  recordCognitionSignal,
  type SignalInput,
  type SignalReason,
  type SignalResult,
} from "./signals/record-signal.ts";
export { snapshot, type SnapshotFields } from "./snapshot.ts";
export { insertUserContribution } from "./user-contribution.ts";
