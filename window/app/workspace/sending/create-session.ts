import { getAgentPref, getModelPref, harness, i18n, refreshSessionLists } from "#window/lib";
import { toast } from "#window/ui";
import { openProfile } from "../page-state.ts";
import { newProviderOf } from "./chosen-model.ts";
import { newCwd, newModeId } from "./new-chat.ts";

async function hasDefaultModel(): Promise<boolean> {
  return (await harness.rpc("prefs/get")).effectiveDefaultModel !== null;
}

/** Tells that a model is missing, and leads to where one can be had. */
function leadToModels(): null {
  toast(i18n.t("workspace:workspace.noDefaultModel"), "info", 5000);
  openProfile("models");
  return null;
}

/** Makes a chat with the user's choices; null when nobody could answer in it. */
export async function createSession(): Promise<string | null> {
  const [modeId, cwd] = [newModeId.get(), newCwd.get()];
  const provider = getAgentPref() ?? newProviderOf((await harness.rpc("agent/list")).agents);
  if (!provider) return leadToModels();
  const { model, thinkingOptionId } = getModelPref(provider);
  if (provider === "kestrilon" && !model && !(await hasDefaultModel())) return leadToModels();

  const { sessionId } = await harness.rpc("session/create", {
    provider,
    ...(modeId && { modeId }),
    ...(cwd && { cwd }),
    ...(model && { model }),
    ...(thinkingOptionId && { thinkingOptionId }),
  });
  newModeId.set(null);
  newCwd.set(null);
  void refreshSessionLists();
  return sessionId;
}
