/** A model by its vendor; written "<provider>/<modelId>". */
export interface ModelRef {
  provider: string;
  modelId: string;
}

/** The local coding agents whose models may stand where a vendor's model does. */
const PIPELINE_CLI_AGENTS = ["claude", "codex"] as const;
export type PipelineCliAgent = (typeof PIPELINE_CLI_AGENTS)[number];

export const isPipelineCliAgent = (provider: string): provider is PipelineCliAgent =>
  (PIPELINE_CLI_AGENTS as readonly string[]).includes(provider);

/** Model ids may hold a "/" themselves. */
export function parseRef(ref: string): ModelRef | null {
  const slash = ref.indexOf("/");
  if (slash <= 0 || slash === ref.length - 1) return null;
  return { provider: ref.slice(0, slash), modelId: ref.slice(slash + 1) };
}

/** Models that a vendor renamed: settings and old conversations still name the old one. */
const RETIRED_MODEL_IDS = new Map([["deepseek/deepseek-v4-flash", "deepseek/deepseek-flash"]]);

export const currentRef = (ref: string): string => RETIRED_MODEL_IDS.get(ref) ?? ref;
