import type { MemoryToolName } from "#memory-tools";

/**
 * The caller may not do this, and nothing was written. "scope": its scopes don't reach so far;
 * "authorization": it lacks the session, the user's words or the approval that the tool demands.
 */
export class ToolDeniedError extends Error {
  override name = "ToolDeniedError";
  readonly tool: MemoryToolName;
  readonly code: "scope" | "authorization";

  constructor(tool: MemoryToolName, code: ToolDeniedError["code"], message: string) {
    super(message);
    this.tool = tool;
    this.code = code;
  }
}
