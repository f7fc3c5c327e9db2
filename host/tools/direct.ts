import { toJsonSchema, type JsonSchema } from "#engine";
import {
  MEMORY_TOOL_NAMES,
  MEMORY_TOOLS,
  type MemoryToolContract,
  type MemoryToolInput,
  type MemoryToolName,
  type ToolAccess,
} from "#memory-tools";
import { callMemoryTool } from "./call-memory-tool.ts";

// The tools for the program's own agent, which calls them without a server in between.

export const DIRECT_MEMORY_TOOL_NAMES = MEMORY_TOOL_NAMES;

export type DirectMemoryTool<Name extends MemoryToolName> = {
  name: Name;
  title: string;
  description: string;
  inputSchema: JsonSchema;
  access: ToolAccess;
  needsApproval: boolean;
  /** Fills defaults in; throws a validation error. */
  parseInput: (raw: unknown) => MemoryToolInput<Name>;
};

export function describeDirectMemoryTool<Name extends MemoryToolName>(
  name: Name,
): DirectMemoryTool<Name> {
  const { title, description, input, access, needsApproval }: MemoryToolContract =
    MEMORY_TOOLS[name];
  return {
    name,
    title,
    description,
    inputSchema: toJsonSchema(input),
    access,
    needsApproval: needsApproval === true,
    parseInput: (raw) => input.parse(raw) as MemoryToolInput<Name>,
  };
}

export const callDirectMemoryTool = callMemoryTool;
