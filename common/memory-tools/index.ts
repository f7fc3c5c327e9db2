export {
  toolAllowedFor,
  type MemoryToolContract,
  type ShownMemories,
  type ToolAccess,
} from "./contract.ts";
export { IngestTextSource } from "./ingest-tools.ts";
export {
  KNOWLEDGE_TITLE,
  kestrilonKnowledgePolicy,
  PERSONAL_INFO_TITLE,
  PERSONAL_INFO_WEB_POLICY,
  type KnowledgeCapabilities,
} from "./knowledge-policy.ts";
export { UpdateOperation } from "./manage-tools.ts";
export { MemoryManagementAction } from "./management-action.ts";
export { KESTRILON_MEMORY_POLICY, kestrilonMemoryPolicy, memoryBody } from "./memory-policy.ts";
export {
  KESTRILON_ARBITRATION,
  KESTRILON_ATTACHMENT_POLICY,
  KESTRILON_OUTPUT_POLICY,
  KESTRILON_SKILL_DISCIPLINE,
  KESTRILON_SKILL_POLICY,
} from "./session-policies.ts";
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
