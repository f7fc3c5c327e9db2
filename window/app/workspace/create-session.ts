import { getAgentPref, getModelPref, harness, i18n, queryClient, queryKeys } from "#window/lib";
import { toast } from "#window/ui";
import { openProfile } from "./profile-drawer.ts";

/** The agent that a new chat gets: the one used last, else the first there is. */
async function newProvider(): Promise<string | undefined> {
  const preferred = getAgentPref();
  if (preferred) return preferred;
  const { agents } = await harness.rpc("agent/list");
  return agents.find(({ available }) => available)?.name;
}

async function hasDefaultModel(): Promise<boolean> {
  return (await harness.rpc("prefs/get")).effectiveDefaultModel !== null;
}

/** Tells what is missing, and leads to where it can be had. */
function leadToModels(missing: string): null {
  toast(missing, "info", 5000);
  openProfile("models");
  return null;
}

/** Makes a chat; null when nobody could answer in it. */
export async function createSession(): Promise<string | null> {
  const provider = await newProvider();
  if (!provider) return leadToModels(i18n.t("workspace:workspace.noAgent"));
  const { model, thinkingOptionId } = getModelPref(provider);
  if (provider === "kestrilon" && !model && !(await hasDefaultModel()))
    return leadToModels(i18n.t("workspace:workspace.noDefaultModel"));

  const { sessionId } = await harness.rpc("session/create", {
    provider,
    ...(model && { model }),
    ...(thinkingOptionId && { thinkingOptionId }),
  });
  void queryClient.invalidateQueries({ queryKey: queryKeys.agentSessionsRoot() });
  return sessionId;
}
