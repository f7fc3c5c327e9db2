import { defineMessages, messages, type Locale } from "#language";
import { clientVendors, compatibleVendor, type Provider } from "./client.ts";

/** How a vendor's own list of models is read. */
export interface Discovery {
  protocol: "openai" | "anthropic" | "google";
  /** Without one, the list stands beside the vendor's models: their base address plus `/models`. */
  url?: string;
  /** The vendor's list alone makes the menu. */
  listedOnly?: boolean;
}

export interface BuiltinVendor {
  id: string;
  /** The brand, as shown to the user. */
  name: string;
  region?: "cn" | "global";
  /** The variable of the user's login shell that may carry the key. */
  envKey: string | null;
  /** The vendor's key in the public catalogue, when it is not the id. */
  catalogId?: string;
  discovery?: Discovery;
  /** Sent with every request for the list of models. */
  headers?: Record<string, string>;
  /** The vendor as the client knows it. */
  create: () => Provider;
}

const OPENAI_LIST: Discovery = { protocol: "openai" };

/** In the order of the settings page and of the model menu. */
export const BUILTIN_PROVIDERS: readonly BuiltinVendor[] = [
  {
    id: "anthropic",
    name: "Anthropic",
    envKey: "ANTHROPIC_API_KEY",
    discovery: { protocol: "anthropic", url: "https://api.anthropic.com/v1/models" },
    create: clientVendors.anthropic,
  },
  {
    id: "openai",
    name: "OpenAI",
    envKey: "OPENAI_API_KEY",
    discovery: { protocol: "openai", url: "https://api.openai.com/v1/models" },
    create: clientVendors.openai,
  },
  {
    id: "deepseek",
    name: "DeepSeek",
    envKey: "DEEPSEEK_API_KEY",
    discovery: OPENAI_LIST,
    create: clientVendors.deepseek,
  },
  {
    id: "dashscope",
    name: "通义 Qwen",
    envKey: "DASHSCOPE_API_KEY",
    catalogId: "alibaba-cn",
    discovery: OPENAI_LIST,
    create: dashscopeProvider,
  },
  {
    id: "google",
    name: "Google Gemini",
    envKey: "GEMINI_API_KEY",
    discovery: {
      protocol: "google",
      url: "https://generativelanguage.googleapis.com/v1beta/models",
    },
    create: clientVendors.google,
  },
  {
    id: "xai",
    name: "xAI",
    envKey: "XAI_API_KEY",
    discovery: OPENAI_LIST,
    create: clientVendors.xai,
  },
  {
    id: "moonshotai-cn",
    name: "Moonshot Kimi",
    region: "cn",
    envKey: "MOONSHOT_API_KEY",
    discovery: OPENAI_LIST,
    create: clientVendors["moonshotai-cn"],
  },
  {
    id: "moonshotai",
    name: "Moonshot Kimi",
    region: "global",
    envKey: "MOONSHOT_API_KEY",
    discovery: OPENAI_LIST,
    create: clientVendors.moonshotai,
  },
  {
    id: "zai-coding-cn",
    name: "智谱 GLM Coding Plan",
    region: "cn",
    envKey: "ZAI_CODING_CN_API_KEY",
    catalogId: "zhipuai-coding-plan",
    discovery: OPENAI_LIST,
    create: clientVendors["zai-coding-cn"],
  },
  {
    id: "zai",
    name: "Z.AI Coding Plan",
    region: "global",
    envKey: "ZAI_API_KEY",
    discovery: OPENAI_LIST,
    create: clientVendors.zai,
  },
  {
    id: "minimax-cn",
    name: "MiniMax",
    region: "cn",
    envKey: "MINIMAX_CN_API_KEY",
    discovery: { protocol: "openai", url: "https://api.minimaxi.com/v1/models" },
    create: clientVendors["minimax-cn"],
  },
  {
    id: "minimax",
    name: "MiniMax",
    region: "global",
    envKey: "MINIMAX_API_KEY",
    discovery: { protocol: "openai", url: "https://api.minimax.io/v1/models" },
    create: clientVendors.minimax,
  },
];

/** Qwen's pay-as-you-go service, with the models of the client's vendor for subscribers. */
function dashscopeProvider(): Provider {
  const provider = "dashscope";
  const baseUrl = "https://dashscope.aliyuncs.com/compatible-mode/v1";
  const models = clientVendors["qwen-token-plan-cn"]()
    .getModels()
    .filter(({ api, id }) => api === "openai-completions" && id.startsWith("qwen"))
    .map((model) => ({ ...model, provider, baseUrl }));
  return compatibleVendor({
    id: provider,
    name: "通义 Qwen",
    keyName: "DashScope API key",
    baseUrl,
    models,
    envKey: "DASHSCOPE_API_KEY",
  });
}

const regionText = defineMessages(
  { cn: "(国内)", global: "(国际)" },
  { cn: " (China)", global: " (Global)" },
);

/** The brand with its region, in the given or the current language. */
export function builtinName({ name, region }: BuiltinVendor, locale?: Locale): string {
  const text = locale ? regionText[locale] : messages(regionText);
  return region ? name + text[region] : name;
}
