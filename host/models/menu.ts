import { compareTexts } from "#text";
import type { Model } from "./client.ts";
import type { CatalogModel, VendorModel } from "./model-lists.ts";

/** Speech, embeddings, images and the like: nothing that one could talk with. */
const NON_CHAT_ID = new RegExp(
  [
    "embed|rerank|whisper|tts|speech|audio|transcri|moderation|dall-e|imagen|image|veo|sora",
    "realtime|ocr|wanx|cosyvoice|paraformer|sambert|deep-research|computer-use|batch",
  ].join("|"),
  "i",
);

const looksLikeChat = (id: string): boolean => !NON_CHAT_ID.test(id);

function isChatModel({ id, modalities, tool_call }: CatalogModel): boolean {
  const output = modalities?.output ?? ["text"];
  const talks = output.includes("text") && !output.includes("audio");
  return talks && tool_call !== false && looksLikeChat(id);
}

/** What a vendor offers beyond the known models: the newest of the catalogue, then what only it lists. */
export function computeOverlay(
  baseline: readonly Model[],
  described: readonly CatalogModel[] | null,
  listed: readonly VendorModel[] | null,
): Model[] {
  const sibling = baseline[0];
  if (!sibling) return [];
  const known = new Set(baseline.map(({ id }) => id));
  const overlay: Model[] = [];
  const add = (id: string, description?: CatalogModel, listing?: VendorModel) => {
    if (known.has(id)) return;
    known.add(id);
    overlay.push(synthesizeModel(sibling, id, description, listing));
  };

  (described ?? [])
    .filter(isChatModel)
    .toSorted((a, b) => compareTexts(released(b), released(a)))
    .forEach((model) => add(model.id, model));

  const byId = new Map((described ?? []).map((model) => [model.id, model]));
  (listed ?? [])
    .filter(({ id }) => looksLikeChat(id))
    .toSorted((a, b) => compareTexts(a.id, b.id))
    .forEach((listing) => add(listing.id, byId.get(listing.id), listing));
  return overlay;
}

/** The menu of a vendor whose own list decides alone. */
export function listedMenu(baseline: readonly Model[], listed: readonly VendorModel[]): Model[] {
  const known = new Map(baseline.map((model) => [model.id, model]));
  const menu = new Map<string, Model>();
  for (const listing of listed) {
    if (menu.has(listing.id)) continue;
    const model = known.get(listing.id);
    if (model) menu.set(listing.id, applyVendorMeta(model, listing));
    else if (baseline[0]) {
      menu.set(listing.id, synthesizeModel(baseline[0], listing.id, undefined, listing));
    }
  }
  return [...menu.values()];
}

const released = ({ release_date }: CatalogModel): string => release_date ?? "";

/** A description for a model that the client doesn't know, after the vendor's first known one. */
function synthesizeModel(
  sibling: Model,
  id: string,
  described?: CatalogModel,
  listing?: VendorModel,
): Model {
  const { thinkingLevelMap: _, ...similar } = sibling;
  const model: Model = { ...similar, id, name: described?.name?.trim() || id };
  if (described) {
    const { reasoning, modalities, limit, cost } = described;
    model.reasoning = reasoning === true;
    model.input = modalities?.input?.includes("image") ? ["text", "image"] : ["text"];
    model.contextWindow = limit?.context ?? sibling.contextWindow;
    model.maxTokens = limit?.output ?? sibling.maxTokens;
    if (cost) {
      model.cost = {
        input: cost.input ?? 0,
        output: cost.output ?? 0,
        cacheRead: cost.cache_read ?? 0,
        cacheWrite: cost.cache_write ?? 0,
      };
    }
  }
  return applyVendorMeta(model, listing);
}

function applyVendorMeta(model: Model, listing?: VendorModel): Model {
  const { name, contextWindow, maxTokens, reasoning, compat } = listing ?? {};
  const { compat: inherited, ...rest } = model;
  const kept = compat === undefined ? inherited : compat;
  return {
    ...rest,
    ...(kept && { compat: kept }),
    ...(name?.trim() && { name: name.trim() }),
    ...(contextWindow && { contextWindow }),
    ...(maxTokens && { maxTokens }),
    ...(reasoning !== undefined && { reasoning }),
  };
}
