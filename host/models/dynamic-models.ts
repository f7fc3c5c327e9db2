import { messageOf } from "#text";
import {
  isModelType,
  type Fetch,
  type Model,
  type Provider,
  type RefreshModelsContext,
} from "./client.ts";
import {
  catalogModels,
  fetchVendorModels,
  type ModelCatalogue,
  type VendorModel,
} from "./model-lists.ts";
import { computeOverlay, listedMenu } from "./menu.ts";
import type { Discovery } from "./vendors.ts";

export interface DynamicOptions {
  catalogId?: string;
  discovery: Discovery;
  key: () => Promise<string | undefined>;
  /** The whole public catalogue, null when it can't be had; all vendors share one fetch. */
  catalogue: () => Promise<ModelCatalogue | null>;
  fetch: Fetch;
  log: (message: string) => void;
  refreshMs?: number;
}

const SIX_HOURS = 21_600_000;

/** A vendor whose menu follows what it really offers. Known models stay; new ones are added. */
export function withDynamicModels(vendor: Provider, options: DynamicOptions): Provider {
  const { discovery, refreshMs = SIX_HOURS } = options;
  let overlay: readonly Model[] = [];
  let refreshedAt = 0;
  /** A vendor whose list alone decides shows every known model until the first list arrives. */
  let listed = false;

  function menu(): readonly Model[] {
    if (listed) return overlay;
    const models = new Map(vendor.getModels().map((model) => [model.id, model]));
    for (const model of overlay) models.set(model.id, model);
    return [...models.values()];
  }

  /** False when a newer refresh has taken over. */
  async function restore(context: RefreshModelsContext): Promise<boolean> {
    if (!context.stored) return true;
    const inputs = new Map(vendor.getModels().map(({ id, input }) => [id, input]));
    const restored = context.stored.models
      .filter((model) => isModelType(model, "chat"))
      .filter(({ provider }) => provider === vendor.id)
      .map((model) => ({ ...model, input: inputs.get(model.id) ?? model.input }));
    return context.publish({
      update() {
        overlay = restored;
        listed ||= discovery.listedOnly === true && restored.length > 0;
      },
    });
  }

  async function fetchMenu(signal: AbortSignal): Promise<Model[] | null> {
    const baseline = vendor.getModels();
    if (baseline.length === 0) return null;
    const [listing, catalogue] = await Promise.all([
      fetchListing(vendor, options, signal),
      discovery.listedOnly ? null : options.catalogue(),
    ]);
    // A list without a single model is no menu: it would leave the vendor useless for hours.
    if (discovery.listedOnly) return listing?.length ? listedMenu(baseline, listing) : null;
    if (!catalogue && !listing) return null;
    const described = catalogue && catalogModels(catalogue, options.catalogId ?? vendor.id);
    return computeOverlay(baseline, described, listing);
  }

  return {
    ...vendor,
    getModels: menu,
    getAllModels: undefined,
    async refreshModels(context) {
      if (!(await restore(context)) || !context.allowNetwork || context.signal.aborted) return;
      const last = Math.max(context.stored?.checkedAt ?? 0, refreshedAt);
      if (!context.force && Date.now() - last < refreshMs) return;
      const models = await fetchMenu(context.signal);
      if (!models) return;

      const checkedAt = Date.now();
      const published = await context.publish({
        persist: { models, checkedAt },
        update() {
          overlay = models;
          listed ||= discovery.listedOnly === true;
        },
      });
      if (published) refreshedAt = checkedAt;
    },
  };
}

/** The vendor's own list, null when it can't be had. */
async function fetchListing(
  vendor: Provider,
  { discovery, key, fetch, log }: DynamicOptions,
  signal: AbortSignal,
): Promise<VendorModel[] | null> {
  const known = await key();
  if (!known) return null;
  const url = discovery.url ?? modelsUrl(vendor.getModels()[0]!.baseUrl);
  try {
    return await fetchVendorModels({ protocol: discovery.protocol, url }, known, { signal, fetch });
  } catch (error) {
    log(`${vendor.id}: ${messageOf(error)}`);
    return null;
  }
}

export const modelsUrl = (baseUrl: string): string => `${baseUrl.replace(/\/$/, "")}/models`;
