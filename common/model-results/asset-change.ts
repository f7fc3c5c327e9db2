import {
  AssertedBy,
  AttributionBasis,
  DirectSignal,
  EvidenceLevel,
  ExtractedAssetClass,
  ExtractedAssetKind,
  KnowledgeState,
  ResolutionState,
  Scope,
  SensitiveCategory,
  Stance,
  isKindOfClass,
} from "#vocabulary";
import { z } from "zod";
import { normalizeAssetChange } from "./repair-asset.ts";

/** A verbatim quotation; the host locates it itself and checks that it really occurs. */
export const EvidenceQuote = z.object({
  quote: z.string(),
  note: z.string().optional(),
  span: z.array(z.int()).length(2).optional(),
});
export type EvidenceQuote = z.infer<typeof EvidenceQuote>;

const probability = z.number().min(0).max(1);

export const ClassificationEstimate = z
  .object({
    content: z.object({ knowledge: probability, opinion: probability, memory: probability }),
    attribution: z.object({ self: probability, other: probability, unknown: probability }),
    calibration: z.literal("uncalibrated-v1").default("uncalibrated-v1"),
  })
  .describe(
    "每条内容资产都给出两组概率，各自独立估计，每组之和约为 1。它们是未经校准的估计，不是准确率，也不是真实的概率分布；服务端会依据原文引语和可靠的来源身份重新核对硬信号。",
  );
export type ClassificationEstimate = z.infer<typeof ClassificationEstimate>;

/**
 * One asset as models are asked for it. A reference names an asset of the same result, or an
 * existing node by name or id.
 */
export const AssetChangeStrict = z
  .object({
    id: z.string(),
    assetClass: z.enum(ExtractedAssetClass),
    kind: z.enum(ExtractedAssetKind),
    name: z.string().min(1),
    description: z.string().optional(),
    /** The concept that the asset hangs under; not an edge. */
    anchorRef: z.string().optional(),
    aliases: z.array(z.string()).default([]),
    assertedBy: z.enum(AssertedBy).default("unknown"),
    assertedName: z.string().optional(),
    assertedRef: z.string().optional(),
    attributionBasis: z.enum(AttributionBasis).optional(),
    classification: ClassificationEstimate.optional(),
    /** What the content concerns, which is not its topic. */
    aboutRefs: z.array(z.string()).optional(),
    /** Events of the same result from which the content arose. */
    eventRefs: z.array(z.string()).optional(),
    stance: z.enum(Stance).default("quoted"),
    /** The model's claim; the host settles the level from the quotes. */
    evidenceLevel: z.enum(EvidenceLevel).default("inferred"),
    scope: Scope.optional(),
    evidence: z.array(EvidenceQuote).default([]),
    sensitiveCategories: z.array(z.enum(SensitiveCategory)).default([]),
    directSignal: z.enum(DirectSignal).optional(),
    action: z.enum(["create", "update"]).default("create"),
    /** What the asset restates; the host acts on this and never on `action`. */
    existingAssetRef: z.string().optional(),
    /** The older judgement that this one replaces. */
    supersedesRef: z.string().optional(),
    knowledgeState: z.enum(KnowledgeState).optional(),
    resolutionState: z.enum(ResolutionState).optional(),
  })
  .superRefine(({ assetClass, kind, knowledgeState, resolutionState }, context) => {
    const refuse = (field: string, message: string) =>
      context.addIssue({ code: "custom", path: [field], message });
    if (!isKindOfClass(assetClass, kind)) {
      refuse("kind", `kind '${kind}' 不属于 assetClass '${assetClass}'`);
    }
    if (knowledgeState && kind !== "claim") refuse("knowledgeState", "knowledgeState 只用于 claim");
    if (resolutionState && kind !== "question") {
      refuse("resolutionState", "resolutionState 只用于 question");
    }
  });

/** The same asset as it is read: repaired first, then held to the strict form. */
export const AssetChange = z.preprocess(normalizeAssetChange, AssetChangeStrict);
export type AssetChange = z.infer<typeof AssetChangeStrict>;
