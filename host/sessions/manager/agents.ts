import type { AgentInfo } from "#harness";
import { messageOf } from "#text";
import { ProviderNotFoundError, refusal } from "../errors.ts";
import type { AgentProvider } from "../provider.ts";
import type { Sessions } from "./live-session.ts";

export function requireProvider({ providers }: Sessions, name: string): AgentProvider {
  const provider = providers.get(name);
  if (!provider) throw new ProviderNotFoundError(name);
  return provider;
}

export function requireMode({ name, modes }: AgentProvider, modeId: string): void {
  if (!modes.some(({ id }) => id === modeId)) throw refusal("modeNotFound", name, modeId);
}

/** All agents, with what each can do on this computer now. */
export const listAgents = ({ providers }: Sessions): Promise<AgentInfo[]> =>
  Promise.all([...providers.values()].map(describe));

async function describe(provider: AgentProvider): Promise<AgentInfo> {
  const { name, modes, defaultModeId } = provider;
  const [detection, capabilities] = await Promise.all([
    provider.detect().catch((error: unknown) => ({
      name,
      available: false,
      path: null,
      version: null,
      error: messageOf(error),
    })),
    provider.capabilities?.().catch(() => null) ?? null,
  ]);
  return { ...detection, modes: [...modes], defaultModeId, capabilities };
}
