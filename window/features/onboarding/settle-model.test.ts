import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { getAgentPref, queryClient, setAgentPref, setServerInfo } from "#window/lib";
import { settleModel } from "./settle-model.ts";

const entries = (...ids: string[]) => ids.map((id) => ({ id, label: id }));
const relay = {
  id: "kestrilon",
  name: "",
  kind: "builtin",
  envKey: null,
  source: null,
  modelCount: 0,
  baseUrl: null,
};

let defaultModel: string | null;
let hasRelayKey: boolean;
let ownModels: string[];
let readyAt: number;
const methods: Record<string, (params: any) => unknown> = {
  "provider/list": () => ({ providers: [{ ...relay, configured: hasRelayKey }] }),
  "agent/models": ({ provider }) =>
    provider === "codex"
      ? { models: entries("small", "large"), defaultModelId: "large" }
      : { models: entries(...ownModels), defaultModelId: null },
  "prefs/get": () => ({ prefs: { defaultModel } }),
  "prefs/set": ({ prefs }) => ({ prefs: ({ defaultModel } = prefs) }),
};

beforeEach(() => {
  vi.useFakeTimers();
  setServerInfo({ origin: "http://localhost", token: "", home: "" });
  [defaultModel, hasRelayKey, ownModels, readyAt] = [null, true, ["xai/a", "kestrilon/b"], 0];
  vi.stubGlobal("fetch", async (_: string, { body }: RequestInit) => {
    if (Date.now() < readyAt) return Response.json({ error: "harness_not_ready" }, { status: 503 });
    const { method, params } = JSON.parse(body as string);
    return Response.json({ result: methods[method]!(params) });
  });
});
afterEach(() => {
  vi.useRealTimers();
  queryClient.clear();
  localStorage.clear();
});

/** Settles the model and tells how long that took. */
async function settle(agent: string, skipped: boolean): Promise<number> {
  const begin = Date.now();
  const end = settleModel(agent, skipped).then(() => Date.now());
  await vi.advanceTimersByTimeAsync(60_000);
  return (await end) - begin;
}

test.each([
  ["the own agent", "kestrilon", false, [null, null], ["kestrilon", "kestrilon/b"]],
  ["Codex", "codex", false, ["kestrilon", "xai/a"], ["codex", "codex/large"]],
  ["a skip by a new user", "kestrilon", true, [null, null], ["kestrilon", "kestrilon/b"]],
  ["a skip with an agent", "kestrilon", true, ["codex", null], ["codex", "kestrilon/b"]],
  ["a skip with a model", "codex", true, [null, "xai/a"], [null, "xai/a"]],
] as const)("agent and model after %s", async (_, agent, skipped, before, after) => {
  setAgentPref(before[0]);
  defaultModel = before[1];
  readyAt = Date.now() + 5000; // The chats are still starting.
  await settle(agent, skipped);
  expect([getAgentPref(), defaultModel]).toEqual(after);
});

test.each([
  [false, 0],
  [true, 6000],
])("a relay that lists no model, with a key: %s, is waited for %i ms", async (hasKey, waited) => {
  [hasRelayKey, ownModels] = [hasKey, ["xai/a"]];
  expect(await settle("kestrilon", false)).toBe(waited);
  expect(defaultModel).toBeNull();
});
