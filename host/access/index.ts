export type { GateVerdict, HitAdmission, Refusal } from "./admission.ts";
export type { NodeReading } from "./admit-node.ts";
export { buildChunkHit } from "./chunk-hit.ts";
export { gateClaim, tagFor, type ClaimFacts } from "./claim-gate.ts";
export { hitContext, type HitContext, type ReadEnvironment } from "./context.ts";
export { topicDerivationReadable } from "./derivations.ts";
export { buildEventHit, type EventReading } from "./event-hit.ts";
export { gateMemory, type MemoryFacts } from "./memory-gate.ts";
export { headed } from "./headed.ts";
export { buildNodeHit } from "./node-hit.ts";
export { readInBulk } from "./read-in-bulk.ts";
export { knownTitles, withKnownTitles } from "./record-titles.ts";
export {
  restrictedChunk,
  restrictedChunksAmong,
  sharesWithheldWords,
  withheldText,
} from "./restricted-chunks.ts";
export { sensitiveSource, sourceTitleOf } from "./sensitive.ts";
export { getTopicMembers, TOPIC_STATE_PREFIX, type MemberRef } from "./topic-members.ts";
export { visibleClaims } from "./visible-claims.ts";
export { claimView, evidenceView } from "./views.ts";
