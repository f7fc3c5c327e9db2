import { ClaudeProvider } from "#agents/claude";
import { CodexProvider } from "#agents/codex";
import type { Environment } from "#platform";
import { writeKestrilonPlugin } from "./skills-plugin.ts";

interface Setup {
  userData: string;
  version: string;
  env: Environment;
  /** The endpoint of the memory tools. */
  mcpUrl: string;
}

/** The coding agents that the user may have installed. They use the user's sign-in, never an API key. */
export function createCodingAgents({ userData, version, env, mcpUrl }: Setup) {
  const skills = { pluginDir: writeKestrilonPlugin(userData, version) };
  const shared = { env, skills, mcp: { url: mcpUrl } };
  return [
    new ClaudeProvider({ ...shared, unsetEnv: ["ANTHROPIC_API_KEY"] }),
    new CodexProvider({ ...shared, unsetEnv: ["OPENAI_API_KEY"] }),
  ];
}
