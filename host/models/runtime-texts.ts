import { defineMessages, messages } from "#language";

export const runtimeText = defineMessages(
  {
    thinking: {
      off: "关",
      minimal: "最低",
      low: "低",
      medium: "中",
      high: "高",
      xhigh: "超高",
      max: "最高",
    },
    modelNotFound: (ref: string) => `模型不存在:${ref}`,
    notConfigured: (p: string) => `${p} 还没配置 API key(设置 → 模型接入)`,
    cliDefault: (cli: string, ref: string) =>
      `默认模型是本机 ${cli} CLI 的(${ref}),内置 agent 用不了:在输入栏选一个 API 模型,或在「设置 → 模型接入」里换默认模型`,
    noProvider: (p: string) => `没有这家厂商:${p}`,
    emptyKey: "API key 不能为空",
    noEndpoint: (id: string) => `没有这个端点:${id}`,
    invalidKey: (p: string) => `${p} 的 API key 无效或没有权限,请检查后重新填写`,
    providerRemoved: (p: string) => `该模型的厂商(${p})已删除或没有 API key,请在输入栏重新选择模型`,
  },
  {
    thinking: {
      off: "Off",
      minimal: "Minimal",
      low: "Low",
      medium: "Medium",
      high: "High",
      xhigh: "Extra high",
      max: "Max",
    },
    modelNotFound: (ref) => `Model not found: ${ref}`,
    notConfigured: (p) => `No API key configured for ${p} (Settings → Model access)`,
    cliDefault: (cli, ref) =>
      `The default model belongs to the local ${cli} CLI (${ref}) and can't be used by the built-in agent. Pick an API model in the input bar, or change the default model in Settings → Model access.`,
    noProvider: (p) => `Unknown provider: ${p}`,
    emptyKey: "API key cannot be empty",
    noEndpoint: (id) => `Endpoint not found: ${id}`,
    invalidKey: (p) =>
      `The ${p} API key is invalid or lacks permission. Check it and enter it again.`,
    providerRemoved: (p) =>
      `The provider for this model (${p}) was removed or has no API key. Choose another model in the input bar.`,
  },
);

export class ModelNotFoundError extends Error {
  override name = "ModelNotFoundError";
  readonly ref: string;

  constructor(ref: string) {
    super(messages(runtimeText).modelNotFound(ref));
    this.ref = ref;
  }
}

/** No key is known for a vendor, or the vendor itself is gone. */
export class ProviderNotConfiguredError extends Error {
  override name = "ProviderNotConfiguredError";
  readonly provider: string;

  constructor(provider: string, message = messages(runtimeText).notConfigured(provider)) {
    super(message);
    this.provider = provider;
  }
}
