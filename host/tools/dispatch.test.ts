import { expect, test } from "vitest";
import { currentWriteOrigin, onMemoryChanged, type MemoryChangedEvent } from "#memory";
import { MEMORY_TOOL_NAMES, MEMORY_TOOLS, type MemoryToolName } from "#memory-tools";
import { remember } from "#test/samples/memory";
import { sampleSession } from "#test/samples/session";
import { openTestStore } from "#test/samples/store";
import type { MemoryScope } from "#vocabulary";
import {
  callMemoryTool,
  describeDirectMemoryTool,
  resolveSessionToken,
  setSessionResolver,
  type MemoryToolContext,
} from "./index.ts";

const store = openTestStore();
const base: MemoryToolContext = { userId: "local", store, session: null };
const withScopes = (...scopes: MemoryScope[]): MemoryToolContext => ({
  ...base,
  session: sampleSession("", { scopes: () => scopes }),
});

test.each<[string, MemoryToolContext, MemoryToolName, object, string | RegExp]>([
  ["a call without a session", base, "dictionary_propose", {}, "(memory.read),dictionary_propose"],
  ["a reading session", withScopes("memory.read"), "ingest_memory", {}, "需要 memory.write"],
  ["a saving session", withScopes("memory.write"), "manage_memory", {}, "需要 memory.manage"],
  ["a session without scopes", withScopes(), "list_domains", {}, "(无)"],
  ["bad input, told before the refusal", base, "ingest_memory", { attachments: [] }, /too_small/],
])("%s is refused", async (_, context, tool, input, message) => {
  const inputs: Partial<Record<MemoryToolName, object>> = {
    dictionary_propose: { term: "窑", entryType: "term" },
    ingest_memory: { text: "一段话" },
    manage_memory: { userMessageId: "m", userQuote: "改", action: { type: "organize" } },
  };
  const call = callMemoryTool(tool, { ...inputs[tool], ...input }, context);
  await expect(call).rejects.toThrow(message);
  expect(store.sources.count()).toBe(0);
  expect(store.dictionary.pendingRows()).toEqual([]);
});

test("what a tool writes names the session and the run, and nothing after it does", async () => {
  const { memoryId } = remember(store, { title: "散步" }, { memoryKind: "event" });
  const heard: MemoryChangedEvent[] = [];
  const stop = onMemoryChanged((event) => heard.push(event));
  const context = { ...base, session: sampleSession("标成素材"), runId: "run" };
  const action = { type: "material", eventId: memoryId, marked: true };
  const input = { userMessageId: "message", userQuote: "标成素材", action, unknown: 1 };
  const { applied, revision } = await callMemoryTool("manage_memory", input, context);
  stop();
  expect({ applied, revision }).toEqual({ applied: true, revision: heard[0]!.revision });
  expect(heard).toMatchObject([{ origin: { sessionId: "session", runId: "run" } }]);
  expect(currentWriteOrigin()).toBeNull();
});

test("answers hold only what their contract names", async () => {
  const { memoryId } = remember(store, { assetClass: "knowledge", kind: "claim", name: "窑" });
  const { node } = await callMemoryTool("get_node", { nodeId: memoryId }, base);
  expect(node).toMatchObject({ name: "窑", id: memoryId });
  expect(node).not.toHaveProperty("sourceEventIds");
});

test("the own agent gets every tool with a schema that refers to nothing", () => {
  const tools = MEMORY_TOOL_NAMES.map(describeDirectMemoryTool);
  expect(tools.filter(({ needsApproval }) => needsApproval).map(({ name }) => name)).toEqual([
    "update_asset",
    "manage_memory",
  ]);
  expect(JSON.stringify(tools)).not.toContain("$ref");
  const recall = describeDirectMemoryTool("recall");
  expect(recall.inputSchema.required).toEqual(["query"]);
  expect(recall.parseInput({ query: "窑" })).toEqual(
    MEMORY_TOOLS.recall.input.parse({ query: "窑" }),
  );
});

test("a token leads to its session while there are sessions", () => {
  const session = sampleSession();
  setSessionResolver((token) => (token === "its token" ? session : null));
  expect([resolveSessionToken("its token"), resolveSessionToken("other")]).toEqual([session, null]);
  setSessionResolver(null);
  expect(resolveSessionToken("its token")).toBeNull();
});
