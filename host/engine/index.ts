export type {
  AgentEngine,
  CallTrace,
  EngineChoice,
  EngineMessage,
  EngineResolver,
  EngineUsage,
  ImageInput,
  ObjectInput,
  ResolverOutcome,
} from "./contract.ts";
export {
  currentEngineResolver,
  engineNotConfigured,
  EngineUnavailableError,
  engineWaitReason,
  resolveEngine,
  setEngineResolver,
} from "./engine-hook.ts";
export {
  agentFailure,
  failureForLog,
  ModelOverflowError,
  overflowKindOf,
  schemaIssuesOf,
  TransientModelError,
  type OverflowKind,
} from "./failures.ts";
export { strictify, stripNulls, toJsonSchema, type JsonSchema } from "./json-schema.ts";
export { abbreviate, promptText, usageOf } from "./model-call.ts";
export { listSkills, parseSkillMarkdown, type Skill } from "./skill-catalogue.ts";
export { createSkillLoader, STAGE_SKILL, type Stage } from "./skill-loader.ts";
export {
  INLINE_SKILLS,
  loadSkillMarkdown,
  SKILL_NAMES,
  SKILLS_DIR,
  type SkillName,
} from "./skills.ts";
export { runWithKeySlot, withCliSlot } from "./slots.ts";
export {
  resolveVerifier,
  setVerifierResolver,
  type Verifier,
  type VerifierResolver,
  type VerifyAnswer,
  type VerifyOutcome,
  type VerifyQuestion,
  type VerifyRequest,
} from "./verifier.ts";
export { inUsersLanguage, LANGUAGE_RULE } from "./users-language.ts";
