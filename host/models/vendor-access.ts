import type { CustomEndpoint } from "#harness";
import type { Locale } from "#language";
import {
  createRegistry,
  type CredentialStore,
  type Fetch,
  type Model,
  type ModelsStore,
  type Provider,
  type Registry,
} from "./client.ts";
import { withDynamicModels } from "./dynamic-models.ts";
import { endpointProvider } from "./endpoints.ts";
import { fetchModelCatalog, type ModelCatalogue } from "./model-lists.ts";
import { currentRef, parseRef } from "./model-refs.ts";
import { RELAY_PROVIDER_ID, relayVendor, type RelayConfig } from "./relay.ts";
import { builtinName, BUILTIN_PROVIDERS, type BuiltinVendor } from "./vendors.ts";

const CATALOGUE_CACHE_MS = 60_000;

export interface AccessOptions {
  /** Where vendors' keys are looked up when none is stored; read anew each time. */
  env?: NodeJS.ProcessEnv;
  modelsStore?: ModelsStore;
  relay?: RelayConfig;
  /** Leads to the vendors, for calls and lists alike. */
  fetch?: Fetch;
  catalogUrl?: string;
  log?: (message: string) => void;
  /** Replace the built-in vendors. */
  providers?: Provider[];
}

/** Every vendor and endpoint that can be asked: its key, its models and how to reach it. */
export class VendorAccess {
  readonly models: Registry;
  readonly credentials: CredentialStore;
  readonly builtins: readonly BuiltinVendor[];
  endpoints: readonly CustomEndpoint[] = [];
  /** Settles once the last known menus are back; look-ups wait for it. */
  readonly restored: Promise<void>;

  protected readonly fetch: Fetch;
  protected readonly log: (message: string) => void;
  readonly #options: AccessOptions;
  readonly #refreshing = new Map<string, Promise<void>>();
  #catalogue: Promise<ModelCatalogue | null> | undefined;

  constructor(
    credentials: CredentialStore,
    endpoints: readonly CustomEndpoint[],
    options: AccessOptions,
  ) {
    const { relay, providers, modelsStore } = options;
    this.#options = options;
    this.fetch = keepingKeys(options.fetch ?? globalThis.fetch);
    this.log = options.log ?? console.warn;
    this.credentials = credentials;
    this.builtins = [
      ...(relay ? [relayVendor(relay)] : []),
      ...(providers?.map(givenVendor) ?? BUILTIN_PROVIDERS),
    ];
    this.models = createRegistry({
      credentials: forgiving(credentials),
      ...(modelsStore && { modelsStore: relay ? perRegion(modelsStore, relay) : modelsStore }),
      env: (name) => this.#variable(name),
      fetch: this.fetch,
    });
    for (const vendor of this.builtins) this.models.setProvider(this.dynamic(vendor));
    this.registerEndpoints(endpoints);
    this.restored = this.models.refresh({ allowNetwork: false }).then(() => {});
  }

  builtin(id: string): BuiltinVendor | undefined {
    return this.builtins.find((vendor) => vendor.id === id);
  }

  endpoint(id: string): CustomEndpoint | undefined {
    return this.endpoints.find((endpoint) => endpoint.id === id);
  }

  /** The current language's name unless another is given. */
  providerName(id: string, locale?: Locale): string {
    const vendor = this.builtin(id);
    return vendor ? builtinName(vendor, locale) : (this.endpoint(id)?.name ?? id);
  }

  /** Makes these the endpoints that can be called, in place of those before. */
  registerEndpoints(endpoints: readonly CustomEndpoint[]): void {
    for (const { id } of this.endpoints) this.models.deleteProvider(id);
    this.endpoints = endpoints;
    for (const endpoint of endpoints) this.models.setProvider(endpointProvider(endpoint));
  }

  /** A vendor's key: the stored one, else that of the environment. */
  async apiKeyFor(id: string): Promise<string | undefined> {
    return (await this.storedKey(id)) || this.environmentKey(id);
  }

  /** Undefined when nothing is stored or it cannot be read. */
  protected async storedKey(id: string): Promise<string | undefined> {
    const credential = await this.credentials.read(id).catch(() => undefined);
    return credential?.type === "api_key" ? (credential.key ?? "") : undefined;
  }

  protected environmentKey(id: string): string | undefined {
    const name = this.builtin(id)?.envKey;
    return name ? this.#variable(name) : undefined;
  }

  /** Brings menus up to date over the network; each vendor is asked at most once in six hours. */
  async refresh(ids = this.models.getProviders().map(({ id }) => id)): Promise<void> {
    await this.restored;
    await Promise.all(ids.map((id) => this.#refreshing.get(id) ?? this.#refreshOne(id)));
  }

  /** Asks a built-in vendor for its current models before a model counts as unknown. */
  async findModel(provider: string, modelId: string): Promise<Model | undefined> {
    await this.restored;
    const id = parseRef(currentRef(`${provider}/${modelId}`))?.modelId ?? modelId;
    const known = this.models.getModel(provider, id);
    if (known || !this.builtin(provider)) return known;
    await this.refresh([provider]);
    return this.models.getModel(provider, id);
  }

  /** The public catalogue; it is large, so one fetch serves all vendors that ask within a minute. */
  modelCatalog(): Promise<ModelCatalogue | null> {
    if (this.#catalogue) return this.#catalogue;
    const forget = () => (this.#catalogue = undefined);
    const { catalogUrl: url } = this.#options;
    this.#catalogue = fetchModelCatalog({ fetch: this.fetch, ...(url && { url }) }).catch(
      (error: Error) => {
        this.log(`模型目录取不到:${error.message}`);
        forget();
        return null;
      },
    );
    setTimeout(forget, CATALOGUE_CACHE_MS).unref();
    return this.#catalogue;
  }

  /** A vendor whose menu follows what it offers. */
  dynamic(vendor: BuiltinVendor): Provider {
    const { id, discovery, catalogId, headers, create } = vendor;
    if (!discovery) return create();
    return withDynamicModels(create(), {
      ...(catalogId && { catalogId }),
      discovery,
      key: () => this.apiKeyFor(id),
      catalogue: () => this.modelCatalog(),
      fetch: headers ? withHeaders(this.fetch, headers) : this.fetch,
      log: this.log,
    });
  }

  /** Only vendors' key variables: the client would also take tokens meant for other programs. */
  #variable(name: string): string | undefined {
    if (!this.builtins.some(({ envKey }) => envKey === name)) return undefined;
    const key = (this.#options.env ?? process.env)[name]?.trim();
    return key && isSendable(key) ? key : undefined;
  }

  /** A second refresh of a vendor would cut off the first, so callers share one. */
  #refreshOne(id: string): Promise<void> {
    const refresh = this.models.refresh({ providers: [id] }).then(({ errors }) => {
      this.#refreshing.delete(id);
      for (const error of errors.values()) this.log(`${id}: ${error.message}`);
    });
    this.#refreshing.set(id, refresh);
    return refresh;
  }
}

/** Keys travel in headers, which carry nothing but printable ASCII; a refusal would quote the key. */
export const isSendable = (key: string): boolean => /^[\x20-\x7e]*$/.test(key);

const givenVendor = (provider: Provider): BuiltinVendor => ({
  id: provider.id,
  name: provider.name,
  envKey: null,
  create: () => provider,
});

/** One unreadable credential must not hide all vendors. */
function forgiving(credentials: CredentialStore): CredentialStore {
  return {
    read: (id, options) => credentials.read(id, options).catch(() => undefined),
    list: (options) => credentials.list(options),
    modify: (id, change, options) => credentials.modify(id, change, options),
    delete: (id, options) => credentials.delete(id, options),
  };
}

/** The relay offers other models in each region, so each keeps its own menu. */
function perRegion(store: ModelsStore, { region }: RelayConfig): ModelsStore {
  const key = (id: string) => (id === RELAY_PROVIDER_ID ? `${id}:${region}` : id);
  return {
    read: (id) => store.read(key(id)),
    write: (id, entry) => store.write(key(id), entry),
    delete: (id) => store.delete(key(id)),
  };
}

/** Redirected to another host, `fetch` drops the header `authorization`, but would send on a key in any other. */
const keepingKeys =
  (fetch: Fetch): Fetch =>
  (input, init) => {
    const headers = new Headers(init?.headers);
    const hasOwnName = headers.has("x-api-key") || headers.has("x-goog-api-key");
    return fetch(input, hasOwnName ? { ...init, redirect: "error" } : init);
  };

const withHeaders =
  (fetch: Fetch, extra: Record<string, string>): Fetch =>
  (input, init) =>
    fetch(input, { ...init, headers: { ...(init?.headers as object), ...extra } });
