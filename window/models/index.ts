export { AgentSettings } from "./choice/agent-settings.tsx";
export { ModelAccessSettings } from "./model-access-settings.tsx";
export { saveDefaultModel, type ModelChoice } from "./model-changes.ts";
export { useDefaultModel, type DefaultModel } from "./use-default-model.ts";
export { preferredHostedModel, RELAY_ID } from "./model-ids.ts";
