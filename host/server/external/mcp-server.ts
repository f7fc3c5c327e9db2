import { McpServer, WebStandardStreamableHTTPServerTransport } from "@modelcontextprotocol/server";
import { messages } from "#language";
import { HttpError } from "../http-error.ts";
import { INSTRUCTIONS } from "./instructions.ts";
import { externalMessages } from "./messages.ts";
import type { OutsideTool } from "./tools.ts";

type Call = (tool: OutsideTool, input: unknown) => Promise<unknown>;

/** Answers one request in plain JSON; nothing is kept for the next. */
export async function answerMcp(
  request: Request,
  tools: OutsideTool[],
  call: Call,
): Promise<Response> {
  const server = new McpServer(
    { name: "kestrilon", version: "1.0.0" },
    { instructions: INSTRUCTIONS },
  );
  for (const tool of tools) {
    const { name, description, input: inputSchema } = tool;
    server.registerTool(name, { description, inputSchema }, async (input) => {
      try {
        return { content: [{ type: "text", text: JSON.stringify(await call(tool, input)) }] };
      } catch (error) {
        return { isError: true, content: [{ type: "text", text: failureText(error) }] };
      }
    });
  }
  const transport = new WebStandardStreamableHTTPServerTransport({ enableJsonResponse: true });
  try {
    await server.connect(transport);
    return await transport.handleRequest(request);
  } finally {
    await server.close();
  }
}

/** What else goes wrong may speak of memories that the client is not to know. */
function failureText(error: unknown): string {
  if (error instanceof HttpError) return `[${error.code}] ${error.message}`;
  return messages(externalMessages).failed;
}
