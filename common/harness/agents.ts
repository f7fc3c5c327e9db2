import { z } from "zod";

/** One of a provider's own permission levels; levels of different providers share no scale. */
export const ModeInfo = z.object({
  id: z.string(),
  label: z.string(),
  description: z.string().optional(),
  /** "plan": explores read-only and ends in a plan; "danger": acts without asking. */
  tone: z.enum(["plan", "danger"]).optional(),
});
export type ModeInfo = z.infer<typeof ModeInfo>;

/** What the own agent can do, and really enforce, on this machine. */
export const RuntimeCapabilities = z.object({
  filesystem: z.boolean(),
  shell: z.boolean(),
  approval: z.boolean(),
  sandboxModes: z.array(z.string()),
});
export type RuntimeCapabilities = z.infer<typeof RuntimeCapabilities>;

export const AgentInfo = z.object({
  name: z.string(),
  available: z.boolean(),
  path: z.string().nullable(),
  version: z.string().nullable(),
  error: z.string().nullable(),
  modes: z.array(ModeInfo),
  defaultModeId: z.string(),
  capabilities: RuntimeCapabilities.nullable().default(null),
});
export type AgentInfo = z.infer<typeof AgentInfo>;

/** A skill that the user may name for a run; its body never reaches the window. */
export const SkillSummary = z.object({ name: z.string(), description: z.string() });
export type SkillSummary = z.infer<typeof SkillSummary>;
