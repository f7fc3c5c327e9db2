import type { ModelCatalog, ModelEntry } from "#harness";
import { agentLabel, i18n } from "#window/lib";

/** The maker's own relay among the vendors; it is listed only when the program has a backend. */
export const RELAY_ID = "kestrilon";

/** Agents of this computer that bring their own models. */
export const CODING_AGENTS = ["claude", "codex"];

/** The vendor or agent that a model id begins with. */
export function providerOf(modelId: string | null | undefined): string {
  return modelId?.split("/", 1)[0] ?? "";
}

/** A coding agent's models as they can be the default. */
export function cliGroup(agent: string, catalog: ModelCatalog | undefined): ModelEntry[] {
  const description = i18n.t("model:modelAccess.cliLocal", { agent: agentLabel(agent) });
  return (catalog?.models ?? []).map((model) => ({
    ...model,
    id: `${agent}/${model.id}`,
    description,
  }));
}

/** The relay's model to begin with: its default, else its first. */
export function preferredHostedModel(catalog: ModelCatalog | undefined): ModelEntry | undefined {
  const hosted = catalog?.models.filter(({ id }) => providerOf(id) === RELAY_ID) ?? [];
  return hosted.find(({ id }) => id === catalog?.defaultModelId) ?? hosted[0];
}
