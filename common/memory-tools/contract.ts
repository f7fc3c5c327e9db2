import { z } from "zod";
import type { MemoryScope } from "#vocabulary";

/** "write" persists something new, "manage" changes memories; each tier includes those before it. */
export type ToolAccess = "read" | "write" | "manage";

/**
 * The part of a tool's result that shows memories: an answer made from them is out of date once they change.
 * A chunk is the whole result.
 */
export type ShownMemories = "hits" | "node" | "event" | "chunk";

/** What a model is told of a tool, and what it must pass and gets back. */
export type MemoryToolContract = {
  name: string;
  title: string;
  description: string;
  input: z.ZodObject;
  output: z.ZodType;
  /** The call needs an authorisation that the host recorded for this session. */
  needsApproval?: true;
} & ({ access: "read"; shows: ShownMemories | null } | { access: "write" | "manage" });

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
