import { z } from "zod";
import { CallId } from "./ids.ts";

/** "retract" takes the run out of the view while the log keeps it; "crash" reads like "recovery". */
export const RunEndReason = z.enum(["abort", "crash", "recovery", "retract"]);
export type RunEndReason = z.infer<typeof RunEndReason>;

/** How one model call ended. */
export const TurnStopReason = z.enum(["stop", "toolUse", "length", "error", "aborted", "deferred"]);
export type TurnStopReason = z.infer<typeof TurnStopReason>;

/** "unknown": the program restarted while the tool ran, so the call is never repeated blindly. */
export const ToolResultStatus = z.enum(["succeeded", "failed", "cancelled", "unknown"]);
export type ToolResultStatus = z.infer<typeof ToolResultStatus>;

/** A piece of a reply in the order the model produced it, replayed as it is in later turns. */
export const AssistantBlock = z.discriminatedUnion("type", [
  z.object({
    type: z.literal("text"),
    text: z.string(),
    signature: z.string().nullable().default(null),
  }),
  z.object({
    type: z.literal("thinking"),
    text: z.string(),
    /** The vendor's replay token; without it the block cannot be replayed. */
    signature: z.string().nullable().default(null),
    redacted: z.boolean().default(false),
  }),
  z.object({
    type: z.literal("toolCall"),
    id: CallId,
    name: z.string(),
    args: z.record(z.string(), z.unknown()),
    signature: z.string().nullable().default(null),
  }),
]);
export type AssistantBlock = z.infer<typeof AssistantBlock>;

/** Which interface, vendor and model produced a reply: it decides whether thinking can go back unchanged. */
export const ProviderState = z.object({
  api: z.string(),
  provider: z.string(),
  model: z.string(),
  responseId: z.string().nullable().default(null),
});
export type ProviderState = z.infer<typeof ProviderState>;
