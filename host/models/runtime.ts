import { setTimeout as wait } from "node:timers/promises";
import type { CleanEngine } from "#api";
import type { ModelCatalog, ModelEntry, ModelPrefs, ModelPrefsPatch, ProviderInfo } from "#harness";
import { messages } from "#language";
import type { CredentialStore, Model } from "./client.ts";
import { modelsUrl } from "./dynamic-models.ts";
import { KEYLESS_PLACEHOLDER } from "./endpoints.ts";
import { modelEntry } from "./model-entries.ts";
import { fetchVendorModelIds } from "./model-lists.ts";
import { currentRef, isPipelineCliAgent, parseRef, type PipelineCliAgent } from "./model-refs.ts";
import type { PrefsStore } from "./prefs.ts";
import { RELAY_DEFAULT_MODELS, RELAY_PROVIDER_ID } from "./relay.ts";
import { ModelNotFoundError, ProviderNotConfiguredError, runtimeText } from "./runtime-texts.ts";
import { isSendable, VendorAccess, type AccessOptions } from "./vendor-access.ts";

/** The longest that the model menu waits for news from the vendors. */
const CATALOG_REFRESH_WAIT_MS = 4000;

/** Which model reads a record: one of an API, or a coding agent on this computer. */
export type PipelineEngineConfig =
  | { kind: "api"; model: Model }
  | { kind: "cli"; agent: PipelineCliAgent; model: string | null; effort: string | null };

/** Which models the user can use, and which one is used when nobody chose: one for each open library. */
export class ModelRuntime extends VendorAccess {
  readonly prefs: PrefsStore;
  /** The relay's standard model, when there is a relay. */
  readonly #relayDefault: string | null;

  constructor(credentials: CredentialStore, prefs: PrefsStore, options: AccessOptions = {}) {
    const { endpoints, defaultModel } = prefs.get();
    super(credentials, endpoints, options);
    this.prefs = prefs;
    const { relay } = options;
    this.#relayDefault = relay
      ? `${RELAY_PROVIDER_ID}/${RELAY_DEFAULT_MODELS[relay.region]}`
      : null;
    if (defaultModel && currentRef(defaultModel) !== defaultModel) {
      prefs.set({ defaultModel: currentRef(defaultModel) });
    }
  }

  /** The model of a reference, ready to be called; throws what the user should read. */
  async resolveModel(ref: string): Promise<Model> {
    const text = messages(runtimeText);
    const { provider, modelId } = parseRef(ref) ?? {};
    if (!provider || !modelId) throw new ModelNotFoundError(ref);
    if (isPipelineCliAgent(provider)) throw new Error(text.cliDefault(provider, ref));
    if (!this.builtin(provider) && !this.endpoint(provider)) {
      throw new ProviderNotConfiguredError(provider, text.providerRemoved(provider));
    }
    const model = await this.findModel(provider, modelId);
    if (!model) throw new ModelNotFoundError(ref);
    if (!(await this.#hasAccess(provider))) {
      const name = this.providerName(provider);
      throw new ProviderNotConfiguredError(provider, text.providerRemoved(name));
    }
    return model;
  }

  /** All models that a key is known for, in the order of the settings. */
  async catalog(): Promise<ModelCatalog> {
    await Promise.race([this.refresh(), wait(CATALOG_REFRESH_WAIT_MS, undefined, { ref: false })]);
    const order = [...this.builtins, ...this.endpoints].map(({ id }) => id);
    const available = Map.groupBy(await this.models.getAvailable(), ({ provider }) => provider);
    const models = order
      .flatMap((id) => available.get(id) ?? [])
      .map((model) => this.toModelInfo(model));
    const listed = (ref: string) => models.some(({ id }) => id === ref);

    const { defaultModel } = this.prefs.get();
    if (!defaultModel) {
      const standard = this.#relayDefault;
      return { models, defaultModelId: standard && listed(standard) ? standard : null };
    }
    if (listed(defaultModel) || isPipelineCliAgent(parseRef(defaultModel)?.provider ?? "")) {
      return { models, defaultModelId: defaultModel };
    }
    return { models, defaultModelId: null, defaultModelStale: true };
  }

  toModelInfo(model: Model): ModelEntry {
    return modelEntry(model, this.providerName(model.provider));
  }

  async listProviders(): Promise<ProviderInfo[]> {
    await this.restored;
    const info = async (id: string, envKey: string | null, baseUrl: string | null) => ({
      id,
      name: this.providerName(id),
      kind: baseUrl === null ? ("builtin" as const) : ("custom" as const),
      envKey,
      ...(await this.credentialState(id)),
      modelCount: this.models.getModels(id).length,
      baseUrl,
    });
    return Promise.all([
      ...this.builtins.map(({ id, envKey }) => info(id, envKey, null)),
      ...this.endpoints.map(({ id, baseUrl }) => info(id, null, baseUrl)),
    ]);
  }

  /** An endpoint works without a key; it then has no source for one. */
  async credentialState(id: string): Promise<Pick<ProviderInfo, "configured" | "source">> {
    if ((await this.storedKey(id)) !== undefined) return { configured: true, source: "stored" };
    const configured = await this.#hasAccess(id);
    return { configured, source: configured && this.builtin(id) ? "env" : null };
  }

  async setCredential(id: string, key: string): Promise<void> {
    await this.#store(id, this.#checkedKey(id, key));
  }

  /** Tries the key before it is stored; false when the vendor could not be asked. */
  async verifyAndSetCredential(id: string, key: string): Promise<boolean> {
    const checked = this.#checkedKey(id, key);
    const verified = await this.#verify(id, checked);
    await this.#store(id, checked);
    return verified;
  }

  async deleteCredential(id: string): Promise<void> {
    await this.credentials.delete(id);
  }

  getPrefs(): ModelPrefs {
    return this.prefs.get();
  }

  async setPrefs(patch: ModelPrefsPatch): Promise<ModelPrefs> {
    const before = this.endpoints;
    const prefs = this.prefs.set(patch);
    if (!patch.endpoints) return prefs;
    this.registerEndpoints(prefs.endpoints);
    for (const { id } of before) {
      if (!this.endpoint(id)) await this.credentials.delete(id).catch(() => {});
    }
    return prefs;
  }

  /** Whether the chosen default model can no longer be used; no other one takes its place. */
  async defaultModelStale(): Promise<boolean> {
    const { defaultModel } = this.prefs.get();
    if (!defaultModel) return false;
    if (isPipelineCliAgent(parseRef(defaultModel)?.provider ?? "")) return false;
    return this.resolveModel(defaultModel).then(
      () => false,
      () => true,
    );
  }

  /** What is used when nothing else is chosen; a stale choice stays the choice. */
  async effectiveDefaultModel(): Promise<string | null> {
    const chosen = this.prefs.get().defaultModel;
    if (chosen || !this.#relayDefault) return chosen;
    return (await this.storedKey(RELAY_PROVIDER_ID)) ? this.#relayDefault : null;
  }

  engineConfig(): Promise<PipelineEngineConfig | null> {
    return this.pipelineEngineConfig(null);
  }

  /** What the pipeline reads with; null when that model cannot be used. Never another model. */
  async pipelineEngineConfig(choice: CleanEngine | null): Promise<PipelineEngineConfig | null> {
    if (choice && isPipelineCliAgent(choice.provider)) {
      const { provider: agent, model, thinkingOptionId: effort } = choice;
      return { kind: "cli", agent, model, effort };
    }
    const ref = parseRef(choice?.model ?? (await this.effectiveDefaultModel()) ?? "");
    if (!ref) return null;
    const { provider, modelId } = ref;
    if (isPipelineCliAgent(provider)) {
      const { defaultThinkingOptionId } = this.prefs.get();
      const effort = choice ? choice.thinkingOptionId : defaultThinkingOptionId;
      return { kind: "cli", agent: provider, model: modelId, effort };
    }
    const model = await this.findModel(provider, modelId);
    if (!model) return null;
    const key = (await this.storedKey(provider)) ?? this.environmentKey(provider);
    return key || this.endpoint(provider) ? { kind: "api", model } : null;
  }

  /** What an endpoint serves, unfiltered: a local server may name its models as it likes. */
  async fetchEndpointModels(id: string): Promise<string[]> {
    const endpoint = this.endpoint(id);
    if (!endpoint) throw new Error(messages(runtimeText).noEndpoint(id));
    const key = (await this.storedKey(id)) || KEYLESS_PLACEHOLDER;
    const list = { protocol: "openai", url: modelsUrl(endpoint.baseUrl) } as const;
    return fetchVendorModelIds(list, key, { fetch: this.fetch });
  }

  async #hasAccess(id: string): Promise<boolean> {
    return (await this.models.checkAuth(id).catch(() => undefined)) !== undefined;
  }

  /** The key as it can be sent; empty only for an endpoint. */
  #checkedKey(id: string, key: string): string {
    const text = messages(runtimeText);
    if (!this.models.getProvider(id)) throw new Error(text.noProvider(id));
    const trimmed = key.trim();
    if (!trimmed && !this.endpoint(id)) throw new Error(text.emptyKey);
    if (!isSendable(trimmed)) throw new Error(text.invalidKey(this.providerName(id)));
    return trimmed;
  }

  async #verify(id: string, key: string): Promise<boolean> {
    const discovery = this.builtin(id)?.discovery;
    if (!discovery || id === RELAY_PROVIDER_ID) return false;
    const baseUrl = this.models.getModels(id)[0]?.baseUrl;
    const url = discovery.url ?? (baseUrl && modelsUrl(baseUrl));
    if (!url) return false;
    try {
      await fetchVendorModelIds({ ...discovery, url }, key, { fetch: this.fetch });
      return true;
    } catch (error) {
      const { message } = error as Error;
      if (/HTTP 40[13]\b/.test(message)) {
        throw new Error(messages(runtimeText).invalidKey(this.providerName(id)), { cause: error });
      }
      this.log(`${id}: API key 未经验证就保存了:${message}`);
      return false;
    }
  }

  async #store(id: string, key: string): Promise<void> {
    try {
      const credential = { type: "api_key", key: key || KEYLESS_PLACEHOLDER } as const;
      await this.credentials.modify(id, () => Promise.resolve(credential));
    } catch (error) {
      // Without a key nothing needs to be kept, so an endpoint works where no keychain does.
      if (key || (await this.storedKey(id)) !== undefined) throw error;
    }
  }
}
