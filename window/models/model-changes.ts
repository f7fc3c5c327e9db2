import type { ProviderInfo } from "#harness";
import {
  clearModelPrefsForProvider,
  harness,
  i18n,
  refreshModelCatalog,
  saveModelPrefs,
  setAgentPref,
  setModelPref,
} from "#window/lib";
import { toast } from "#window/ui";
import { CODING_AGENTS, providerOf } from "./model-ids.ts";

/** A model with how much it thinks; null leaves that to the model. */
export interface ModelChoice {
  id: string;
  thinkingOptionId: string | null;
}

/** Makes a model the default, and its agent the one of new chats. */
export async function saveDefaultModel({ id, thinkingOptionId }: ModelChoice): Promise<void> {
  await saveModelPrefs({ defaultModel: id, defaultThinkingOptionId: thinkingOptionId });
  const provider = providerOf(id);
  if (CODING_AGENTS.includes(provider)) {
    setModelPref(provider, { model: id.slice(provider.length + 1), thinkingOptionId });
    setAgentPref(provider);
  } else {
    // New chats of the own agent follow the default model.
    setModelPref("kestrilon", { model: null, thinkingOptionId: null });
    setAgentPref("kestrilon");
  }
  await refreshModelCatalog();
}

type Vendor = Pick<ProviderInfo, "id" | "name">;

/** Stores a vendor's key unless the vendor itself refuses it. */
export async function saveKey({ id, name }: Vendor, apiKey: string): Promise<void> {
  await harness.rpc("credential/set", { provider: id, apiKey, verify: true });
  await refreshModelCatalog();
  toast(i18n.t("model:modelAccess.keySaved", { name }), "success");
}

/** Deletes a vendor's stored key; without another one, its models are forgotten as defaults. */
export async function deleteKey({ id, name }: Vendor): Promise<void> {
  await harness.rpc("credential/delete", { provider: id });
  const { providers } = await harness.rpc("provider/list");
  const isConfigured = providers.some((provider) => provider.id === id && provider.configured);
  if (!isConfigured) {
    const { prefs } = await harness.rpc("prefs/get");
    if (providerOf(prefs.defaultModel) === id)
      await saveModelPrefs({ defaultModel: null, defaultThinkingOptionId: null });
    clearModelPrefsForProvider(id);
  }
  await refreshModelCatalog();
  toast(
    isConfigured
      ? i18n.t("model:modelAccess.keyDeletedEnv", { name })
      : i18n.t("model:modelAccess.keyDeleted", { name }),
  );
}
