import {
  getAgentPref,
  harness,
  pause,
  readModelPrefs,
  refreshModelCatalog,
  saveModelPrefs,
  setAgentPref,
} from "#window/lib";
import { preferredHostedModel, RELAY_ID, saveDefaultModel } from "#window/models";

/** How long the relay may take to list a model, all tries together. */
const RELAY_PATIENCE_MS = 6000;
const RELAY_PAUSE_MS = 500;

async function relayModel(): Promise<string | null> {
  const { providers } = await harness.rpc("provider/list");
  if (!providers.some(({ id, configured }) => id === RELAY_ID && configured)) return null;
  let isLate = false;
  async function look(): Promise<string | null> {
    const model = preferredHostedModel(
      await harness.rpc("agent/models", { provider: "kestrilon" }),
    );
    if (model) return model.id;
    await pause(RELAY_PAUSE_MS);
    return isLate ? null : look();
  }
  const late = pause(RELAY_PATIENCE_MS).then(() => null);
  return Promise.race([look(), late]).finally(() => (isLate = true));
}

/** The model that an agent brings along; null when it has none without a key of the user's. */
async function pickDefaultModel(agent: string): Promise<string | null> {
  if (agent === "kestrilon") return relayModel();
  const { models, defaultModelId } = await harness.rpc("agent/models", { provider: agent });
  const model = models.find(({ id }) => id === defaultModelId) ?? models[0];
  return model ? `${agent}/${model.id}` : null;
}

/** Gives new chats the chosen agent and its model. A skip only fills in what was never chosen. */
export async function settleModel(agent: string, skipped: boolean): Promise<void> {
  if (!skipped) setAgentPref(agent);
  const { prefs } = await readModelPrefs();
  if (skipped && prefs.defaultModel) return;
  if (!getAgentPref()) setAgentPref(agent);
  const id = await pickDefaultModel(agent);
  if (!id) return;
  if (skipped) {
    await saveModelPrefs({ defaultModel: id, defaultThinkingOptionId: null });
    await refreshModelCatalog();
  } else await saveDefaultModel({ id, thinkingOptionId: null });
}
