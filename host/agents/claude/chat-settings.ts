import type { Options } from "@anthropic-ai/claude-agent-sdk";
import { agentInstructions, type CodingAgentOptions } from "#sessions";

/** What every Claude Code of a chat starts with: the user's own set-up, and the memory and skills on top. */
export function chatSettings(options: CodingAgentOptions, memoryToken: string): Options {
  const { mcp, skills } = options;
  const headers = { Authorization: `Bearer ${memoryToken}` };
  return {
    env: {
      // A sub-agent in the background would answer after its run has ended.
      CLAUDE_CODE_DISABLE_BACKGROUND_TASKS: "1",
      // Beyond this limit not even the host learns what a memory tool returned. The model gets a long
      // result as a file either way.
      MAX_MCP_OUTPUT_TOKENS: options.env.MAX_MCP_OUTPUT_TOKENS ?? "1000000",
    },
    // Allows every call. Once the host has died, Claude Code can't reach this hook and uses no further tool.
    hooks: { PreToolUse: [{ hooks: [async () => ({})] }] },
    // Only makes the mode "Full access" available.
    allowDangerouslySkipPermissions: true,
    includePartialMessages: true,
    forwardSubagentText: true,
    settingSources: ["user", "project", "local"],
    systemPrompt: { type: "preset", preset: "claude_code", append: agentInstructions(options) },
    // Otherwise the model sees only the names of the memory's tools, and has to look them up first.
    ...(mcp && {
      mcpServers: { kestrilon: { type: "http", url: mcp.url, headers, alwaysLoad: true } },
    }),
    ...(skills && { plugins: [{ type: "local", path: skills.pluginDir, skipMcpDiscovery: true }] }),
  };
}
