export {
  callModel,
  DEFAULT_CALL_POLICY,
  type CallPolicy,
  type ModelCall,
  type ModelCallResult,
  type RetryNotice,
} from "./call-model.ts";
export {
  CLIENT_VERSION,
  getSupportedThinkingLevels,
  type AssistantMessage,
  type AssistantMessageEvent,
  type CallOptions,
  type Context,
  type Credential,
  type CredentialInfo,
  type CredentialStore,
  type ImageContent,
  type Message,
  type Model,
  type ModelThinkingLevel,
  type TextContent,
  type ThinkingContent,
  type Tool,
  type ToolCall,
  type Usage,
} from "./client.ts";
export { FileCredentialStore, MemoryCredentialStore, type Cipher } from "./credentials.ts";
export { FileModelsStore } from "./models-store.ts";
export { createPipelineEngine, type EngineOptions } from "./pipeline-engine.ts";
export { PrefsStore } from "./prefs.ts";
export {
  classifyProviderError,
  vendorMessage,
  type ProviderErrorCategory,
  type ProviderErrorInfo,
} from "./provider-errors.ts";
