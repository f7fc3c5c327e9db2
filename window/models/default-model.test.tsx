import { QueryClientProvider } from "@tanstack/react-query";
import { cleanup, fireEvent, render, renderHook, screen, waitFor } from "@testing-library/react";
import type { ReactNode } from "react";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { getAgentPref, getModelPref, initLocale, queryClient, setServerInfo } from "#window/lib";
import { AgentSettings, useDefaultModel } from "./index.ts";

const agent = (name: string, available: boolean) => ({
  name,
  available,
  path: null,
  version: null,
  error: null,
  modes: [],
  defaultModeId: "",
});
const own = [
  { id: "kestrilon/deepseek-a", label: "Relay A" },
  { id: "xai/best", label: "xAI · Best", description: "xAI" },
  { id: "xai/fast", label: "xAI Fast", description: "xAI" },
  { id: "kestrilon/gpt-b", label: "Relay B" },
  { id: "kestrilon/deepseek-c", label: "Relay C" },
];
const codex = [
  { id: "small", label: "Small" },
  { id: "large", label: "Large", thinkingOptions: [{ id: "high", label: "High" }] },
];

let prefs: { defaultModel: string | null };
let isStale: boolean;
let codexStarted: Promise<void>;
const methods: Record<string, (params: any) => unknown> = {
  "agent/list": () => ({
    agents: [agent("kestrilon", true), agent("claude", false), agent("codex", true)],
  }),
  "agent/models": async ({ provider }) =>
    provider === "codex"
      ? codexStarted.then(() => ({ models: codex, defaultModelId: "small" }))
      : { models: own, defaultModelId: prefs.defaultModel, defaultModelStale: isStale },
  "provider/list": () => ({ providers: [] }),
  "prefs/get": () => ({
    prefs,
    effectiveDefaultModel: isStale ? null : prefs.defaultModel,
    defaultModelStale: isStale,
  }),
  "prefs/set": (params) => ({ prefs: (prefs = params.prefs) }),
};

beforeEach(() => {
  initLocale("en");
  setServerInfo({ origin: "http://localhost", token: "", home: "" });
  [prefs, isStale, codexStarted] = [{ defaultModel: null }, false, Promise.resolve()];
  vi.stubGlobal("fetch", async (_: string, { body }: RequestInit) => {
    const { method, params } = JSON.parse(body as string);
    return Response.json({ result: await methods[method]!(params) });
  });
});
afterEach(() => {
  cleanup();
  queryClient.clear();
  localStorage.clear();
});

const wrapper = ({ children }: { children: ReactNode }) => (
  <QueryClientProvider client={queryClient}>{children}</QueryClientProvider>
);
const press = async (role: string, name: RegExp) =>
  fireEvent.click(await screen.findByRole(role, { name }));
const saved = () => waitFor(() => expect(queryClient.isMutating()).toBe(0));

test.each([
  [null, false, { status: "none" }],
  ["xai/best", false, { status: "ok", provider: "xAI", model: "Best" }],
  ["xai/fast", false, { status: "ok", provider: "xAI", model: "Fast" }],
  ["xai/best", true, { status: "unavailable", id: "xai/best" }],
  ["codex/large", false, { status: "ok", provider: "Codex (local)", model: "Large" }],
  ["codex/gone", false, { status: "unavailable", id: "codex/gone" }],
])("the default %s, stale: %s", async (defaultModel, stale, told) => {
  [prefs, isStale] = [{ defaultModel }, stale];
  const { result } = renderHook(useDefaultModel, { wrapper });
  await waitFor(() => expect(result.current).toMatchObject(told));
});

test("the list waits for no coding agent, and a choice makes its agent the one of new chats", async () => {
  const start = Promise.withResolvers<void>();
  codexStarted = start.promise;
  render(<AgentSettings />, { wrapper });
  const rows = await screen.findAllByRole<HTMLButtonElement>("button");
  expect(rows.map(({ children }) => children[1]!.textContent)).toEqual([
    "DeepSeekBuilt-inRelay A",
    "xAIAPIxAI · Best",
    "OpenAIBuilt-inRelay B",
    "Claude CodeLocalNot detected",
    "CodexLocalDefault model",
  ]);
  expect(rows[3]!.disabled).toBe(true);

  await press("button", /^Codex/);
  screen.getByText("Loading models…");
  start.resolve();
  fireEvent.change(screen.getByRole("textbox"), { target: { value: " LARGE" } });
  await press("radio", /^Large/);
  expect(screen.queryByText("Small")).toBeNull();
  await saved();
  await press("radio", /^High/);
  await saved();
  expect(prefs).toEqual({ defaultModel: "codex/large", defaultThinkingOptionId: "high" });
  expect([getAgentPref(), getModelPref("codex")]).toEqual([
    "codex",
    { model: "large", thinkingOptionId: "high" },
  ]);

  await press("button", /^Codex/);
  screen.getByRole("button", { name: /Large · High/, current: true });
  await press("button", /^xAI/);
  await press("radio", /Best/);
  await saved();
  expect([getAgentPref(), getModelPref("kestrilon").model]).toEqual(["kestrilon", null]);
});
