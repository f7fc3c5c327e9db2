import { z } from "zod";
import type { InferenceInfo } from "#api";
import type { ContributionRecord } from "#store";

/** How the graph came to a contribution of its own: by making topics, filling them, or linking nodes. */
const GraphLink = z.object({
  runId: z.string(),
  categoryId: z.string().nullable().catch(null),
  phase: z.enum(["catalog", "assign", "link"]),
  model: z.string().catch(""),
  rulesVersion: z.string().catch(""),
  inputFingerprint: z.string(),
});

/** The audit of a link that the graph found by itself; null for every other contribution. */
export function graphLinkOf(
  contribution: ContributionRecord | null | undefined,
): z.infer<typeof GraphLink> | null {
  if (contribution?.origin !== "system") return null;
  return GraphLink.safeParse(contribution.assertion.attributes?.graphLink).data ?? null;
}

/** That audit as readers are shown it, with the model's reason. */
export function inferenceInfoOf(
  contribution: ContributionRecord | null | undefined,
): InferenceInfo | null {
  const audit = graphLinkOf(contribution);
  return audit && { ...audit, reason: contribution?.assertion.description?.trim() ?? "" };
}
