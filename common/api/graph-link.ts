import { z } from "zod";

const Count = z.int().min(0);
const Share = z.number().min(0).max(1);

/** The engine that the user saw before agreeing to a run. */
export const GraphLinkModel = z.object({ provider: z.string(), model: z.string() });
export type GraphLinkModel = z.infer<typeof GraphLinkModel>;

/** What building topics and links would do, found without asking a model. */
export const GraphLinkPreview = GraphLinkModel.extend({
  /** The nodes that would take part. */
  analyzed: Count,
  /** There is work to do. */
  stale: z.boolean(),
  engineKind: z.enum(["relay", "cli", "api"]),
});
export type GraphLinkPreview = z.infer<typeof GraphLinkPreview>;

export const GraphLinkStatus = z.object({
  running: z.boolean(),
  runId: z.string().nullable(),
  progress: z
    .object({
      phase: z.enum(["catalog", "assign", "link"]),
      /** Model calls; the total is an estimate until each phase begins. */
      done: Count,
      total: z.int().min(1),
      /** Never goes back during a run. */
      percent: z.int().min(0).max(100),
    })
    .nullable(),
});
export type GraphLinkStatus = z.infer<typeof GraphLinkStatus>;

/** Two topics of one tier that may be one; only the user merges them. */
export const TopicMergeSuggestion = z.object({
  /** The smaller id first. */
  fromTopicId: z.string(),
  toTopicId: z.string(),
  fromName: z.string(),
  toName: z.string(),
  tier: z.union([z.literal(1), z.literal(2)]),
  fromMemberCount: Count,
  toMemberCount: Count,
  sharedMemberCount: Count,
  sharedMemberJaccard: Share,
  citationCount: Count,
  citationDensity: Share,
  threshold: Share,
  reasons: z.array(z.enum(["shared_members", "cross_citations"])),
});
export type TopicMergeSuggestion = z.infer<typeof TopicMergeSuggestion>;

/** What a run committed. */
export const GraphLinkResult = z.object({
  runId: z.string(),
  analyzed: Count,
  /** Skipped: the model gave them no name, so they wait for the next run. */
  clusters: z.object({ created: Count, reused: Count, skipped: Count }),
  assigned: Count,
  unassigned: Count,
  /** Links made, or raised from candidates. */
  linked: Count,
  retired: Count,
  edgeIds: z.array(z.string()),
  /** Set when the run stopped midway. */
  error: z.string().nullable(),
  mergeSuggestions: z.array(TopicMergeSuggestion).optional(),
  /** Not all pairs of topics were looked at. */
  mergeSuggestionsTruncated: z.boolean().optional(),
});
export type GraphLinkResult = z.infer<typeof GraphLinkResult>;

export const RejectInferenceResult = z.object({
  removedInference: Count,
  /** Records or the user state the relation too. */
  relationStillActive: z.boolean(),
});
export type RejectInferenceResult = z.infer<typeof RejectInferenceResult>;
