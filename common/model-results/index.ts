export {
  AssetChange,
  AssetChangeStrict,
  ClassificationEstimate,
  EvidenceQuote,
} from "./asset-change.ts";
export {
  AssetResult,
  AssetResultStrict,
  Consumed,
  DictionaryCandidate,
  DictionaryDraft,
  DroppedAsset,
  EdgeChange,
  MemoryEventChange,
} from "./asset-result.ts";
export { DictionaryDecision, IngestConsolidation, TagDecision } from "./ingest-consolidation.ts";
export { normalizeAssetResult } from "./repair-result.ts";
export {
  assertionCompatible,
  assertionKey,
  normalizeAssetName,
  type Assertion,
} from "./compare.ts";
export { consolidateAssetResult, mergeInto } from "./consolidate.ts";
export { mergeAssetResults } from "./merge-results.ts";
export { renameInAsset, renameInEvent } from "./references.ts";
export { idsMeantBy } from "./unique-ids.ts";
