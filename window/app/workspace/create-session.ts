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

/** Makes a chat; null when there is no agent to talk to, which the user is told. */
export async function createSession(): Promise<string | null> {
  const provider = await newProvider();
  if (!provider) {
    toast(i18n.t("workspace:workspace.noAgent"), "info", 5000);
    openProfile("models");
    return null;
  }
  const { model, thinkingOptionId } = getModelPref(provider);
  const { sessionId } = await harness.rpc("session/create", {
    provider,
    ...(model && { model }),
    ...(thinkingOptionId && { thinkingOptionId }),
  });
  void queryClient.invalidateQueries({ queryKey: queryKeys.agentSessionsRoot() });
  return sessionId;
}
