import type { ModelCatalog, ModelEntry, ProviderInfo } from "#harness";
import { hostedModelBrand } from "#window/ui";
import { providerOf, RELAY_ID } from "../model-ids.ts";

/** The models of one vendor, of one brand of the relay, or of one coding agent. */
export interface ModelGroup {
  id: string;
  /** The agent that runs these models. */
  agent: string;
  brand: string;
  name: string;
  source: "builtin" | "api" | "local";
  models: ModelEntry[];
  /** The default of the agent's whole catalogue, which may lie in another group. */
  defaultId: string | null;
  /** Why a coding agent can't be used on this computer. */
  unavailable?: string | undefined;
  loading?: boolean;
  error?: string | undefined;
}

/** What a new chat would begin with. */
export interface ActiveModel {
  agent: string | null;
  modelId: string | null;
  thinkingOptionId: string | null;
}

const RELAY_NAMES: Record<string, string> = { openai: "OpenAI", deepseek: "DeepSeek" };

function groupOf(
  model: ModelEntry,
  providers: readonly Pick<ProviderInfo, "id" | "name">[],
): Pick<ModelGroup, "id" | "brand" | "name" | "source"> {
  const vendor = providerOf(model.id);
  if (vendor === RELAY_ID) {
    const brand = hostedModelBrand(model.id);
    const name = RELAY_NAMES[brand] ?? "Kestrilon";
    return { id: `${RELAY_ID}/${brand}`, brand, name, source: "builtin" };
  }
  const name = providers.find(({ id }) => id === vendor)?.name ?? model.description ?? vendor;
  return { id: vendor, brand: vendor, name, source: "api" };
}

/** The own agent's catalogue in groups, ordered by their first models. */
export function vendorGroups(
  { models, defaultModelId: defaultId }: ModelCatalog,
  providers: Parameters<typeof groupOf>[1],
): ModelGroup[] {
  const groups = Map.groupBy(models, (model) => groupOf(model, providers).id);
  return Array.from(groups.values(), (members) => ({
    ...groupOf(members[0]!, providers),
    agent: "kestrilon",
    models: members,
    defaultId,
  }));
}

/** A group's model that is in use, if any, and the one that stands for the group otherwise. */
export function selectionIn({ agent, models, defaultId }: ModelGroup, active: ActiveModel) {
  const selected =
    agent === active.agent ? models.find(({ id }) => id === active.modelId) : undefined;
  const standard = models.find(({ id }) => id === defaultId) ?? models[0];
  const level = selected?.thinkingOptions.find(({ id }) => id === active.thinkingOptionId);
  return { selected, standard, level };
}

export function modelMatches({ label, id, description = "" }: ModelEntry, query: string): boolean {
  return [label, id, description].some((text) => text.toLocaleLowerCase().includes(query));
}
