import { childEnv } from "../programs/child-environment.ts";
import { detectCli } from "../programs/detect-cli.ts";
import type { AgentDetection, EngineRequest } from "../provider.ts";

/** How the host sets up a coding agent that the user has installed. */
export interface CodingAgentOptions {
  /** The variables of the user's login shell. */
  env: NodeJS.ProcessEnv;
  /** The agent's program; without it the search path is asked. */
  executable?: string | undefined;
  /** Variables that the agent's processes don't get. */
  unsetEnv?: readonly string[];
  /** The endpoint of the memory tools; without it the agent has no memory. */
  mcp?: { url: string };
  /** The plugin folder with the skills that users may call up. */
  skills?: { pluginDir: string };
  /** How long a stopped run may take to end before its process is ended. */
  interruptGraceMs?: number;
}

/** What a coding agent needs in order to read records. */
export type CodingEngineOptions = CodingAgentOptions & EngineRequest;

export const agentEnv = (
  { env, unsetEnv }: CodingAgentOptions,
  overlay?: NodeJS.ProcessEnv,
): NodeJS.ProcessEnv => childEnv(env, overlay, unsetEnv);

export function detectAgent(name: string, options: CodingAgentOptions): Promise<AgentDetection> {
  const { executable } = options;
  return detectCli(name, {
    env: agentEnv(options),
    ...(executable && { candidates: [executable] }),
  });
}
