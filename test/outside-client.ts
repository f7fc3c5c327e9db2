import { Client, StreamableHTTPClientTransport } from "@modelcontextprotocol/client";

/** An AI tool outside the program, which speaks English: `await using tool = await outsideClient(url, token)`. */
export async function outsideClient(url: string, token: string) {
  const client = new Client({ name: "outside", version: "1" });
  const headers = {
    authorization: `Bearer ${token}`,
    "accept-language": "en",
    connection: "close",
  };
  await client.connect(
    new StreamableHTTPClientTransport(new URL(url), { requestInit: { headers } }),
  );
  return {
    toolNames: async () => (await client.listTools()).tools.map(({ name }) => name),
    /** The result, or `{error}` with the text of a refusal. */
    async call(name: string, input: Record<string, unknown>): Promise<Record<string, unknown>> {
      const { isError, content } = await client.callTool({ name, arguments: input });
      const { text } = content[0] as { text: string };
      return isError ? { error: text } : (JSON.parse(text) as Record<string, unknown>);
    },
    [Symbol.asyncDispose]: () => client.close(),
  };
}
