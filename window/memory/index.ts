export { dimOf, engineKindOf, type EngineKind } from "./kinds.ts";
export {
  graphIsEmpty,
  graphOverviewQuery,
  graphQuery,
  useClusterQueries,
  useGraphOverview,
  useGraphQuery,
  useGraphSearch,
  useNodeDetail,
} from "./graph-queries.ts";
export { relationText } from "./relation-text.ts";
export { CardLink, Disclosure, FloatingCard } from "./card.tsx";
export { MemoryClaims, type OpenSource } from "./claims.tsx";
export { useEventDetail } from "./event-detail.ts";
export { intervalRangeLabel, occurredLabel } from "./event-times.ts";
export {
  labelText,
  listedTitle,
  partitionOf,
  speakerLabel,
  stateLabel,
  type MemoryDetail,
} from "./labels.ts";
export { memoryManagementPrompt } from "./management-prompt.ts";
export { invalidateMemory } from "./operate.ts";
export { MemoryPolicyActions } from "./policy-actions.tsx";
export { deletedSources, memorySources } from "./sources.ts";
export { MemoryStateLine } from "./state-line.tsx";
export { CardSection, type EntityLinks } from "./entity-archive.tsx";
export { EntityProfileCard } from "./entity-card.tsx";
