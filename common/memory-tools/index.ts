export { toolAllowedFor, type MemoryToolContract, type ToolAccess } from "./contract.ts";
export { IngestTextSource } from "./ingest-tools.ts";
export { UpdateOperation } from "./manage-tools.ts";
export { MemoryManagementAction } from "./management-action.ts";
export {
  MEMORY_TOOL_NAMES,
  MEMORY_TOOLS,
  type MemoryToolInput,
  type MemoryToolName,
  type MemoryToolOutput,
} from "./tools.ts";
export {
  ChunkHit,
  ClaimView,
  DictionaryEntryView,
  EventHit,
  EvidenceView,
  IngestRunView,
  MemoryHit,
  NodeHit,
  RecallFilters,
  RecallFormat,
  RecallMeta,
  RecallScope,
  RelatedNode,
} from "./views.ts";
