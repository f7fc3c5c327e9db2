import type { ZodType } from "zod";
import type { CleanEngine } from "#api";

export type EngineMessage = { role: "system" | "user" | "assistant"; content: string };

/** Cached input counts as input; a cost that the engine doesn't know is null. */
export type EngineUsage = {
  inputTokens: number;
  outputTokens: number;
  costUsd: number | null;
  durationMs: number;
};

/** What a call is for, told to the maker's model relay with the request; other engines ignore it. */
export type CallTrace = { purpose: "ingest"; ref: string; label: string; runId?: string };

export type ObjectInput<T> = {
  /** Replaces any system text of the engine's own. */
  system: string;
  messages: EngineMessage[];
  /** What the model is asked for, and what its object is validated with. */
  schema: ZodType<T>;
  maxOutputTokens?: number;
  trace?: CallTrace;
  signal?: AbortSignal;
};

export type ImageInput = {
  image: Uint8Array;
  mediaType: string;
  prompt: string;
  system?: string;
  trace?: CallTrace;
  signal?: AbortSignal;
};

/**
 * One model, ready to be called by the pipeline. Failures are a `TransientModelError` (try again
 * later), a `ModelOverflowError` (too much text), the schema's own error, or a plain readable error.
 */
export type AgentEngine = {
  config: { provider: string; model: string; vision: boolean };
  generateObject<T>(input: ObjectInput<T>): Promise<{ object: T; usage: EngineUsage }>;
  /** Missing when the engine cannot read images. */
  describeImage?(input: ImageInput): Promise<{ text: string; usage: EngineUsage }>;
};

/** An engine with the choice it came from, which is kept with the run so that a retry uses it again. */
export type EngineChoice = { engine: AgentEngine; resolved: CleanEngine };

/** Null: no usable model. Blocked: none may be used now, for example during a backup. */
export type ResolverOutcome = EngineChoice | { blocked: "no_model" } | null;

/** Null asks for the default model of the settings. */
export type EngineResolver = (engine: CleanEngine | null) => Promise<ResolverOutcome>;
