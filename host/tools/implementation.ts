import {
  MEMORY_TOOLS,
  type MemoryToolInput,
  type MemoryToolName,
  type MemoryToolOutput,
} from "#memory-tools";
import type { MemoryToolContext } from "./context.ts";

type Execute<Name extends MemoryToolName> = (
  input: MemoryToolInput<Name>,
  context: MemoryToolContext,
) => MemoryToolOutput<Name> | Promise<MemoryToolOutput<Name>>;

/** A tool's contract and what it does with input that the contract has checked. */
export type MemoryToolImplementation<Name extends MemoryToolName> = {
  contract: (typeof MEMORY_TOOLS)[Name];
  execute: Execute<Name>;
};

export function implement<Name extends MemoryToolName>(
  name: Name,
  execute: Execute<Name>,
): MemoryToolImplementation<Name> {
  return { contract: MEMORY_TOOLS[name], execute };
}
