import type { CallTrace } from "#engine";
import { shorten } from "#text";
import { compatibleVendor, type Model } from "./client.ts";
import type { BuiltinVendor } from "./vendors.ts";

/** The maker's model relay is one more vendor, reached with an access key. */
export const RELAY_PROVIDER_ID = "kestrilon";

export type RelayRegion = "global" | "cn";

export interface RelayConfig {
  baseUrl: string;
  region: RelayRegion;
}

export const RELAY_DEFAULT_MODELS: Readonly<Record<RelayRegion, string>> = {
  global: "gpt-6.1-sol",
  cn: "deepseek-flash",
};

const RELAY_TRACE_HEADERS = {
  purpose: "x-kestrilon-purpose",
  ref: "x-kestrilon-ref",
  label: "x-kestrilon-label",
  run: "x-kestrilon-run-id",
} as const;

/** What a call is for; the relay records it with the request. */
export type RelayTrace = CallTrace | { purpose: "chat"; ref: string; label: string };

export const isRelayModel = (model: Pick<Model, "provider">): boolean =>
  model.provider === RELAY_PROVIDER_ID;

export function relayTraceHeaders(trace: RelayTrace): Record<string, string> {
  const headers: Record<string, string> = {
    [RELAY_TRACE_HEADERS.purpose]: trace.purpose,
    [RELAY_TRACE_HEADERS.ref]: shorten(trace.ref, 200),
    // Headers carry ASCII only, and titles are often Chinese.
    [RELAY_TRACE_HEADERS.label]: encodeURIComponent(shorten(trace.label, 120).toWellFormed()),
  };
  if (trace.purpose === "ingest" && trace.runId) headers[RELAY_TRACE_HEADERS.run] = trace.runId;
  return headers;
}

export function relayVendor(relay: RelayConfig): BuiltinVendor {
  return {
    id: RELAY_PROVIDER_ID,
    name: "Kestrilon",
    envKey: null,
    discovery: { protocol: "openai", listedOnly: true },
    headers: { "x-region": relay.region },
    create: () =>
      compatibleVendor({
        id: RELAY_PROVIDER_ID,
        name: "Kestrilon",
        keyName: "Kestrilon access key",
        baseUrl: relay.baseUrl,
        models: relayModels(relay),
      }),
  };
}

/** The menu until the relay has listed its models, and the pattern for those it adds. */
function relayModels({ baseUrl, region }: RelayConfig): Model[] {
  const common = {
    api: "openai-completions",
    provider: RELAY_PROVIDER_ID,
    baseUrl,
    reasoning: true,
    cost: { input: 0, output: 0, cacheRead: 0, cacheWrite: 0 },
    headers: { "x-region": region },
  };
  const flash: Model = {
    ...common,
    id: "deepseek-flash",
    name: "DeepSeek Flash",
    input: ["text", "image"],
    contextWindow: 1_000_000,
    maxTokens: 8192,
    compat: {
      thinkingFormat: "deepseek",
      requiresReasoningContentOnAssistantMessages: true,
      supportsDeveloperRole: false,
      supportsStore: false,
      maxTokensField: "max_tokens",
    },
  };
  if (region === "cn") return [flash];
  return [
    {
      ...common,
      id: "gpt-6.1-sol",
      name: "GPT-6.1 Sol",
      input: ["text", "image"],
      contextWindow: 1_050_000,
      maxTokens: 32_768,
      thinkingLevelMap: {
        off: null,
        minimal: null,
        low: "low",
        medium: "medium",
        high: "high",
        xhigh: "xhigh",
        max: "max",
      },
    },
    flash,
    {
      ...common,
      id: "gpt-5.6-sol",
      name: "GPT-5.6 Sol",
      input: ["text"],
      contextWindow: 1_000_000,
      maxTokens: 32_768,
    },
  ];
}
