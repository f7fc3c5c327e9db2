import { createMcpHandler, McpServer } from "@modelcontextprotocol/server";
import { MEMORY_TOOL_NAMES, MEMORY_TOOLS, type MemoryToolContract } from "#memory-tools";
import { jsonLines, messageOf } from "#text";
import { callMemoryTool, ToolDeniedError, type MemoryToolContext } from "#tools";

type Caller = Pick<MemoryToolContext, "userId" | "store" | "session">;

/** The memory tools for one caller, under the contracts that the program's own agent has. */
function createKestrilonMcpServer(caller: Caller): McpServer {
  const server = new McpServer({ name: "kestrilon", version: "0.3.0" });
  for (const name of MEMORY_TOOL_NAMES) {
    const { title, description, input: inputSchema }: MemoryToolContract = MEMORY_TOOLS[name];
    server.registerTool(name, { title, description, inputSchema }, async (input, { mcpReq }) => {
      const runId = caller.session?.currentRunId() ?? undefined;
      try {
        const context = { ...caller, runId, signal: mcpReq.signal };
        const output = await callMemoryTool(name, input, context);
        return { content: [{ type: "text", text: jsonLines(output) }] };
      } catch (error) {
        return { isError: true, content: [{ type: "text", text: refusalText(error) }] };
      }
    });
  }
  return server;
}

/** Answers one request; nothing is kept for the next. */
export function answerMcp(request: Request, caller: Caller): Promise<Response> {
  return createMcpHandler(() => createKestrilonMcpServer(caller)).fetch(request);
}

function refusalText(error: unknown): string {
  if (error instanceof ToolDeniedError) return `[${error.code}] ${error.message}`;
  return messageOf(error);
}
