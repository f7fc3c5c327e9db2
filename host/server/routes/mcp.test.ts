/*
 * Connects a real MCP client to a served library and checks what it may do and find. One test
 * swaps the session behind a token between calls, to show that rights are looked up each time; the
 * other uploads a file and recalls it. The session and engine resolvers are global, so they are
 * reset after each test.
 */
import { Client, StreamableHTTPClientTransport } from "@modelcontextprotocol/client";
import { afterEach, expect, test } from "vitest";
import { ingestRoutes } from "#api";
import { setEngineResolver } from "#engine";
import { MEMORY_TOOL_NAMES } from "#memory-tools";
import { scriptedEngine, useEngine } from "#test/scripted-engine";
import { serveLibrary } from "#test/served-library";
import { setSessionResolver, type SessionAuth } from "#tools";

afterEach(() => {
  setSessionResolver(null);
  setEngineResolver(null);
});

async function connect(origin: string, token: string): Promise<Client> {
  const client = new Client({ name: "agent", version: "1" });
  // Every request closes its connection, so none is kept open when the library is disposed of.
  const headers = { authorization: `Bearer ${token}`, connection: "close" };
  const address = new URL("/mcp", origin);
  await client.connect(new StreamableHTTPClientTransport(address, { requestInit: { headers } }));
  return client;
}

test("an agent has the rights of its session, at every call anew", async () => {
  await using library = await serveLibrary();
  const { origin, token } = library.server;
  // Changed further down while the client stays connected; the resolver reads this variable
  // whenever it is asked.
  let session: Pick<SessionAuth, "sessionId" | "scopes" | "currentRunId"> | null = {
    sessionId: "s1",
    scopes: () => ["memory.write"],
    currentRunId: () => "run",
  };
  // Only this one token belongs to a session. The cast is needed because the object has just the
  // fields used here.
  setSessionResolver((given) => (given === "session-token" ? (session as SessionAuth) : null));
  const output = { name: "report_output", arguments: { path: "out/report.md" } };
  const saving = { name: "ingest_memory", arguments: {} };
  // A missing right comes back as a tool result with an error text, not as a thrown error.
  const refused = { isError: true, content: [{ text: expect.stringMatching(/^\[scope\] /) }] };

  const agent = await connect(origin, "session-token");
  const { tools } = await agent.listTools();
  expect(tools.map(({ name }) => name)).toEqual(MEMORY_TOOL_NAMES);
  expect(tools[0]!.inputSchema.required).toEqual(["query"]);
  expect(await agent.callTool(output)).toMatchObject({
    content: [{ text: '{\n"recorded": true,\n"path": "out/report.md"\n}' }],
  });
  // Arguments that don't fit the schema also come back as a result, which names the missing field.
  const invalid = await agent.callTool({ name: "report_output", arguments: {} });
  expect(invalid).toMatchObject({
    isError: true,
    content: [{ text: expect.stringContaining("path") }],
  });

  // The empty arguments may fail for another reason; what matters is that the scope doesn't refuse
  // them.
  expect(await agent.callTool(saving)).not.toMatchObject(refused);
  session.scopes = () => ["memory.read"];
  expect(await agent.callTool(saving)).toMatchObject(refused);
  session = null;
  // Once the session is gone the call itself is rejected, unlike a call that merely lacks a right.
  await expect(agent.callTool(output)).rejects.toThrow("invalid_token");
  await agent.close();

  // The server's own token has no session behind it: it can connect, but may not save.
  const program = await connect(origin, token);
  expect(await program.callTool(saving)).toMatchObject(refused);
  await program.close();
});

test("an agent finds what was uploaded", async () => {
  useEngine(scriptedEngine());
  await using library = await serveLibrary();
  const body = new FormData();
  body.append("files", new File(["# 茶\n\n龙井 在清明前采摘，用八十度的水冲泡。"], "tea.md"));
  const { uploadId } = (await library.ask(ingestRoutes.upload, { body })).body;
  // The job must end first, since recall can find the text only once it has been read.
  await library.jobEnd((await library.ask(ingestRoutes.commit, { params: { uploadId } })).body);

  const { origin, token } = library.server;
  const agent = await connect(origin, token);
  // The two words stand apart in the text, and the answer must quote the passage between and
  // around them.
  const query = { name: "recall", arguments: { query: "龙井 冲泡", scope: "verbatim" } };
  expect(await agent.callTool(query)).toMatchObject({
    content: [{ text: expect.stringContaining("用八十度的水冲泡") }],
  });
  await agent.close();
});
