import { z } from "zod";

/**
 * Which model organises records. A null model means the provider's default; one of the program's
 * own model access is written as vendor and model joined by "/".
 */
export const CleanEngine = z.object({
  provider: z.enum(["kestrilon", "claude", "codex"]),
  model: z.string().min(1).nullable().default(null),
  thinkingOptionId: z.string().min(1).nullable().default(null),
});
export type CleanEngine = z.infer<typeof CleanEngine>;
