import { withWriteOrigin } from "#memory";
import {
  MEMORY_TOOLS,
  toolAllowedFor,
  type MemoryToolContract,
  type MemoryToolName,
  type MemoryToolOutput,
} from "#memory-tools";
import type { MemoryScope } from "#vocabulary";
import type { MemoryToolContext } from "./context.ts";
import { ToolDeniedError } from "./denied.ts";
import { MEMORY_TOOL_IMPLS } from "./tools.ts";

/** What a caller without a session and without a grant may do. */
export const READ_ONLY_SCOPES: readonly MemoryScope[] = ["memory.read"];

/**
 * The one way to call a memory tool, for every caller. Throws a validation error for input that breaks
 * the contract, a ToolDeniedError for a refusal, and whatever else goes wrong in the library.
 */
export async function callMemoryTool<Name extends MemoryToolName>(
  name: Name,
  rawInput: unknown,
  context: MemoryToolContext,
): Promise<MemoryToolOutput<Name>> {
  const contract: MemoryToolContract = MEMORY_TOOLS[name];
  const input = contract.input.parse(rawInput);
  assertToolAllowed(name, context);
  const { session, runId } = context;
  const origin = session && { sessionId: session.sessionId, ...(runId && { runId }) };
  const execute = MEMORY_TOOL_IMPLS[name].execute as (
    input: unknown,
    context: MemoryToolContext,
  ) => unknown;
  const output = await withWriteOrigin(origin, () => execute(input, context));
  return contract.output.parse(output) as MemoryToolOutput<Name>;
}

/** Refuses a tool that the caller's scopes don't reach; they are read at every call. */
export function assertToolAllowed(name: MemoryToolName, context: MemoryToolContext): void {
  const { access } = MEMORY_TOOLS[name];
  const scopes = context.external?.scopes ?? context.session?.scopes() ?? READ_ONLY_SCOPES;
  if (toolAllowedFor(access, scopes)) return;
  const held = scopes.join(", ") || "无";
  const needed: MemoryScope = access === "manage" ? "memory.manage" : "memory.write";
  throw new ToolDeniedError(
    name,
    "scope",
    `当前会话是只读权限(${held}),${name} 需要 ${needed};切换会话模式后无需重启即可再试`,
  );
}
