import { z } from "zod";
import { schemaIssuesOf, toJsonSchema, type JsonSchema } from "#engine";
import type { CallId, MemoryRefs, RunId, SessionId } from "#harness";
import { messageOf } from "#text";
import type { FsService } from "../files/fs-service.ts";
import type { SandboxMode } from "../policy/modes.ts";

/** What the call policy judges a tool by. */
export type ToolAccess =
  | "read"
  | "write"
  | "shell"
  | "skill"
  | "memory-read"
  | "memory-append"
  | "memory-write";

/** A tool as the runtime holds it. `execute` and `paths` get what `parse` returned. */
export interface ToolDefinition {
  name: string;
  /** For the model. */
  description: string;
  parameters: JsonSchema;
  /** Checks the model's arguments; throws the validator's error. */
  parse(raw: unknown): unknown;
  execute(args: unknown, context: ToolContext): Promise<ToolResult>;
  access: ToolAccess;
  /** Parallel calls may run beside each other, an exclusive one runs alone. */
  concurrency: "exclusive" | "parallel";
  timeoutMs?: number;
  /** The files that a call will write. */
  paths?(args: unknown): string[];
}

export interface ToolContext {
  sessionId: SessionId;
  runId: RunId;
  callId: CallId;
  cwd: string;
  sandbox: {
    mode: SandboxMode;
    /** Whether a command of this call runs confined. */
    enforced: boolean;
    confine(argv: readonly string[]): string[];
  };
  /** Fires when the run is stopped or the call takes too long. */
  signal: AbortSignal;
  fs: FsService;
}

export interface ToolResult {
  /** A text for the model, or a value that it gets as JSON. */
  output: unknown;
  isError?: boolean;
  /** Which end of a long output matters; the head unless it says otherwise. */
  keep?: "head" | "tail";
  /** What the result shows of the memory. */
  memoryRefs?: MemoryRefs | null;
}

type Definition<Input extends z.ZodType> = {
  name: string;
  description: string;
  input: Input;
  access: ToolAccess;
  execute(args: z.output<Input>, context: ToolContext): Promise<ToolResult>;
  concurrency?: ToolDefinition["concurrency"];
  timeoutMs?: number;
  paths?(args: z.output<Input>): string[];
};

export function defineTool<Input extends z.ZodType>({
  input,
  ...definition
}: Definition<Input>): ToolDefinition {
  return {
    concurrency: "exclusive",
    ...definition,
    parameters: toJsonSchema(input),
    parse: (raw) => input.parse(raw),
  };
}

export const failure = (output: string): ToolResult => ({ output, isError: true });

/** What is wrong with a call's arguments, in one line for the model. */
export function formatArgError(error: unknown): string {
  const issues = schemaIssuesOf(error);
  if (!issues) return messageOf(error);
  return issues
    .map(({ path, message }) => (path.length > 0 ? `${path.join(".")}: ${message}` : message))
    .join("; ");
}
