import { z } from "zod";
import type { MemoryScope } from "#vocabulary";

/** "write" persists something new, "manage" changes memories; each tier includes those before it. */
export type ToolAccess = "read" | "write" | "manage";

/** What a model is told of a tool, and what it must pass and gets back. */
export interface MemoryToolContract {
  name: string;
  title: string;
  description: string;
  input: z.ZodObject;
  output: z.ZodType;
  access: ToolAccess;
  /** The call needs an authorisation that the host recorded for this session. */
  needsApproval?: true;
}

/** A text that names something: never empty. */
export const id = z.string().min(1);

/** Whether a session with these scopes may call tools of a tier. */
export function toolAllowedFor(access: ToolAccess, scopes: readonly MemoryScope[]): boolean {
  const needed: Record<ToolAccess, MemoryScope[]> = {
    read: ["memory.read", "memory.write", "memory.manage"],
    write: ["memory.write", "memory.manage"],
    manage: ["memory.manage"],
  };
  return needed[access].some((scope) => scopes.includes(scope));
}
