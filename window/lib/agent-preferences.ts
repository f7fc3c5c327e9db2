import { CleanEngine } from "#api";
import { membersOf, readStored, useStored, writeStored } from "./stored.ts";

const PROVIDER_KEY = "kestrilon.agent.provider";
const modelKey = (provider: string) => `kestrilon.agent.model.${provider}`;

const AGENT_LABEL: Record<string, string> = {
  claude: "Claude Code",
  codex: "Codex",
  kestrilon: "Kestrilon",
};

export function agentLabel(provider: string): string {
  return AGENT_LABEL[provider] ?? provider;
}

/** The model that an agent last used in a new chat; null leaves the choice to the agent. */
export interface ModelPreference {
  model: string | null;
  thinkingOptionId: string | null;
}

/** The agent that new chats begin with. */
export function getAgentPref(): string | null {
  return readStored(PROVIDER_KEY);
}

export function setAgentPref(provider: string | null): void {
  writeStored(PROVIDER_KEY, provider || null);
}

export function useAgentPref(): [string | null, typeof setAgentPref] {
  return [useStored(PROVIDER_KEY), setAgentPref];
}

const textOrNull = (value: unknown) => (typeof value === "string" ? value : null);

function parsed(stored: string | null): ModelPreference {
  const { model, thinkingOptionId } = membersOf(stored);
  return { model: textOrNull(model), thinkingOptionId: textOrNull(thinkingOptionId) };
}

export function getModelPref(provider: string): ModelPreference {
  return parsed(readStored(modelKey(provider)));
}

export function setModelPref(provider: string, { model, thinkingOptionId }: ModelPreference): void {
  const isEmpty = model === null && thinkingOptionId === null;
  writeStored(modelKey(provider), isEmpty ? null : JSON.stringify({ model, thinkingOptionId }));
}

export function useModelPref(provider: string | null): ModelPreference {
  const stored = useStored(modelKey(provider ?? ""));
  return parsed(provider ? stored : null);
}

/** After a vendor is gone, new chats fall back to the default model; tells how many agents did. */
export function clearModelPrefsForProvider(
  vendorId: string,
  agents: readonly string[] = Object.keys(AGENT_LABEL),
): number {
  const affected = agents.filter((agent) => getModelPref(agent).model?.startsWith(`${vendorId}/`));
  for (const agent of affected) setModelPref(agent, { model: null, thinkingOptionId: null });
  return affected.length;
}

/** The composer's choice as the model that reads records; null means the default model. */
export function cleanEngineOf(
  provider: string | null | undefined,
  model: string | null = null,
  thinkingOptionId: string | null = null,
): CleanEngine | null {
  const engine = CleanEngine.safeParse({ provider, model, thinkingOptionId });
  return engine.success ? engine.data : null;
}

/** A model's name without the vendor that some catalogues put in front. */
export function withoutVendor(label: string, vendor: string | undefined): string {
  const prefix = `${vendor} · `;
  return (vendor && label.startsWith(prefix) && label.slice(prefix.length).trim()) || label;
}
