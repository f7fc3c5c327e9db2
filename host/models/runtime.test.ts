import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import type { CleanEngine } from "#api";
import type { ModelPrefsPatch } from "#harness";
import { withLocale } from "#requests";
import { runtimeOn, TEST_KEY } from "#test/models";
import { fail, StandInVendor } from "#test/stand-in-vendor";
import {
  FileModelsStore,
  MemoryCredentialStore,
  ModelRuntime,
  type RuntimeOptions,
} from "./index.ts";

let vendor: StandInVendor;
let folder: string;
const lines: string[] = [];
beforeEach(async () => {
  vendor = await StandInVendor.start();
  folder = mkdtempSync(join(tmpdir(), "runtime-"));
  lines.length = 0;
});
afterEach(async () => {
  await vendor.close();
  rmSync(folder, { recursive: true });
});

const start = (options: RuntimeOptions = {}) =>
  runtimeOn(vendor, { folder, log: (line) => lines.push(line), ...options });

const relay = { baseUrl: "https://relay.example/api/v1", region: "global" } as const;
const endpoint = {
  id: "custom-abc123",
  name: "My server",
  baseUrl: "http://127.0.0.1:9/v1/",
  models: [{ id: "llama", name: "Llama", contextWindow: 8192, maxTokens: 1024, reasoning: false }],
};

const providerOf = async (runtime: ModelRuntime, id: string) =>
  (await runtime.listProviders()).find((provider) => provider.id === id);
const idsOf = async (runtime: ModelRuntime) => (await runtime.catalog()).models.map(({ id }) => id);

test("only vendors with a key are on the menu, in the order of the settings", async () => {
  const runtime = start({
    env: { XAI_API_KEY: "x", DEEPSEEK_API_KEY: "d", GEMINI_API_KEY: "schlüssel" },
    relay,
  });
  await runtime.setPrefs({ endpoints: [endpoint] });
  await runtime.setCredential("xai", " stored ");
  const order = (await idsOf(runtime)).map((id) => id.split("/")[0]);
  expect([...new Set(order)]).toEqual(["deepseek", "xai", "custom-abc123"]);

  const providers = await runtime.listProviders();
  const state = providers.map(({ id, source, configured }) => [
    id,
    configured && (source ?? "no key"),
  ]);
  expect(Object.fromEntries(state)).toMatchObject({
    kestrilon: false,
    deepseek: "env",
    xai: "stored",
    google: false,
    "custom-abc123": "no key",
  });
  expect(await runtime.apiKeyFor("xai")).toBe("stored");
  expect(providers).toHaveLength(14);
});

test("names tell the regions of a brand apart", async () => {
  const runtime = start();
  expect(runtime.providerName("moonshotai-cn")).toBe("Moonshot Kimi(国内)");
  expect(withLocale("en", () => runtime.providerName("minimax"))).toBe("MiniMax (Global)");
  const { models } = await withLocale("en", () => runtime.catalog());
  expect(models[0]).toMatchObject({
    id: "deepseek/deepseek-flash",
    description: "DeepSeek",
    defaultThinkingOptionId: "low",
  });
  expect(models[0]!.thinkingOptions).toContainEqual({ id: "high", label: "High" });
});

test("a menu grows by what the vendor lists and the catalogue describes, once in six hours", async () => {
  vendor.models = [
    { id: "zebra", context_window: 5000, compat: null },
    { id: "text-EMBEDding-3" },
    { id: "deepseek-flash" },
    { id: "plain" },
    { id: "plain", max_tokens: 7 },
  ];
  const model = { release_date: "2026-01-01", limit: { context: 900, output: 90 } };
  vendor.catalogue = {
    deepseek: {
      models: {
        old: { ...model, name: "Old", reasoning: true, modalities: { input: ["text", "image"] } },
        new: { ...model, release_date: "2026-05-05", cost: { input: 2 } },
        plain: { ...model, tool_call: false, name: "Plain" },
        speaker: { ...model, modalities: { output: ["audio"] } },
        broken: "no object",
      },
    },
  };
  const modelsStore = new FileModelsStore(join(folder, "models-store.json"));
  const runtime = start({ modelsStore });
  const known = ["deepseek/deepseek-flash", "deepseek/deepseek-v4-pro"];
  const all = [...known, "deepseek/new", "deepseek/old", "deepseek/plain", "deepseek/zebra"];
  expect(await idsOf(runtime)).toEqual(all);
  expect(new Set(vendor.listed.map(({ url }) => url))).toEqual(new Set(["/models", "/api.json"]));
  expect(await runtime.resolveModel("deepseek/old")).toMatchObject({
    name: "Old",
    reasoning: true,
    input: ["text", "image"],
    contextWindow: 900,
    baseUrl: "https://api.deepseek.com",
  });
  expect(await runtime.resolveModel("deepseek/plain")).toMatchObject({
    name: "Plain",
    maxTokens: 90,
  });
  expect((await runtime.resolveModel("deepseek/zebra")).compat).toBeUndefined();

  // The next start has them before any request, and asks nobody again so soon.
  vendor.models = fail(500);
  const next = start({ modelsStore });
  expect((await next.resolveModel("deepseek/new")).cost).toMatchObject({ input: 2, output: 0 });
  expect(await idsOf(next)).toEqual(all);
  expect(vendor.listed).toHaveLength(2);
});

test("without an answer the known models stay, and the next look asks again", async () => {
  vendor.models = fail(500);
  vendor.catalogue = ["not an object"];
  const runtime = start();
  expect(await idsOf(runtime)).toHaveLength(2);
  expect(lines).toContain("deepseek: HTTP 500");
  await runtime.refresh(["deepseek"]);
  expect(vendor.listed.filter(({ url }) => url === "/models")).toHaveLength(2);
});

test("the relay's own list makes its menu", async () => {
  vendor.models = [{ id: "deepseek-flash", display_name: "Flash" }, { id: "fresh" }];
  const modelsStore = new FileModelsStore(join(folder, "models-store.json"));
  const runtime = start({ relay, modelsStore, env: {} });
  expect(await runtime.effectiveDefaultModel()).toBeNull();
  await runtime.setCredential("kestrilon", "access");
  expect(await runtime.effectiveDefaultModel()).toBe("kestrilon/gpt-6.1-sol");
  const { models, defaultModelId } = await runtime.catalog();
  expect(models.map(({ label }) => label)).toEqual(["Flash", "fresh"]);
  expect(defaultModelId).toBeNull();
  expect(vendor.listed[0]).toMatchObject({
    url: "/api/v1/models",
    headers: { "x-region": "global", authorization: "Bearer access" },
  });
  expect(await modelsStore.read("kestrilon:global")).toBeDefined();
});

test.each<[string, ModelPrefsPatch, string | null, string]>([
  [
    "a model on the menu",
    { defaultModel: "deepseek/deepseek-flash" },
    "deepseek/deepseek-flash",
    "DeepSeek",
  ],
  ["a coding agent's", { defaultModel: "claude/opus" }, "claude/opus", "CLI 的(claude/opus)"],
  ["one without a key", { defaultModel: "xai/grok-4.5" }, null, "该模型的厂商(xAI)已删除"],
  ["one of a vendor that is gone", { defaultModel: "custom-x/y" }, null, "厂商(custom-x)已删除"],
  ["an unknown one", { defaultModel: "deepseek/none" }, null, "模型不存在:deepseek/none"],
  ["no reference", { defaultModel: "deepseek" }, null, "模型不存在:deepseek"],
])("the default model is %s", async (_, prefs, usable, answer) => {
  const runtime = start();
  await runtime.setPrefs(prefs);
  const catalog = await runtime.catalog();
  expect(catalog.defaultModelId).toBe(usable);
  expect(catalog.defaultModelStale ?? false).toBe(usable === null);
  expect(await runtime.defaultModelStale()).toBe(usable === null);
  expect(await runtime.effectiveDefaultModel()).toBe(prefs.defaultModel);
  const resolved = await runtime.resolveModel(prefs.defaultModel!).then(
    ({ name }) => name,
    (error: Error) => error.message,
  );
  expect(resolved).toContain(answer);
});

test("a renamed model is still found, and the settings take its new name", async () => {
  await start().setPrefs({ defaultModel: "deepseek/deepseek-v4-flash" });
  const runtime = start();
  expect(runtime.getPrefs().defaultModel).toBe("deepseek/deepseek-flash");
  expect((await runtime.resolveModel("deepseek/deepseek-v4-flash")).id).toBe("deepseek-flash");
});

test("a key is tried before it is kept", async () => {
  const runtime = start({ env: {} });
  vendor.models = fail(401);
  const refused = "Google Gemini 的 API key 无效或没有权限";
  await expect(runtime.verifyAndSetCredential("google", "wrong")).rejects.toThrow(refused);
  vendor.models = fail(400, "API_KEY_INVALID");
  await expect(runtime.verifyAndSetCredential("google", "wrong")).rejects.toThrow(refused);
  await expect(runtime.verifyAndSetCredential("google", "ключ")).rejects.toThrow(refused);
  await expect(runtime.setCredential("google", "  ")).rejects.toThrow("不能为空");
  await expect(runtime.setCredential("nobody", "k")).rejects.toThrow("没有这家厂商:nobody");
  expect(await runtime.apiKeyFor("google")).toBeUndefined();
  expect(vendor.listed).toHaveLength(2);

  for (const failure of [fail(503), fail(403, "Country, region, or territory not supported")]) {
    vendor.models = failure;
    expect(await runtime.verifyAndSetCredential("google", TEST_KEY)).toBe(false);
  }
  vendor.models = [];
  expect(await runtime.verifyAndSetCredential("google", TEST_KEY)).toBe(true);
  const { url, headers } = vendor.listed.at(-1)!;
  expect(url).toBe("/v1beta/models?pageSize=1000");
  expect(headers["x-goog-api-key"]).toBe(TEST_KEY);
  expect(lines.join()).not.toContain(TEST_KEY);
  await runtime.deleteCredential("google");
  expect(await runtime.apiKeyFor("google")).toBeUndefined();
});

test("an endpoint works without a key, even where none can be kept", async () => {
  const noKeychain = new MemoryCredentialStore();
  noKeychain.modify = () => Promise.reject(new Error("no keychain"));
  const { prefs } = start();
  const runtime = new ModelRuntime(noKeychain, prefs, { fetch: vendor.fetch });
  await runtime.setPrefs({ endpoints: [endpoint] });
  await runtime.setCredential(endpoint.id, "");
  await expect(runtime.setCredential(endpoint.id, "real")).rejects.toThrow("no keychain");
  vendor.models = [{ id: "llama" }, { id: "text-embed" }];
  expect(await runtime.fetchEndpointModels(endpoint.id)).toEqual(["llama", "text-embed"]);
  expect(vendor.listed[0]).toMatchObject({
    url: "/v1/models",
    headers: { authorization: "Bearer none" },
  });
  const config = await runtime.pipelineEngineConfig({
    provider: "kestrilon",
    model: `${endpoint.id}/llama`,
    thinkingOptionId: null,
  });
  expect(config).toMatchObject({ kind: "api", model: { provider: endpoint.id, maxTokens: 1024 } });
});

test("a removed endpoint takes its key along", async () => {
  const runtime = start();
  await runtime.setPrefs({ endpoints: [endpoint] });
  await runtime.setCredential(endpoint.id, "secret");
  await runtime.setPrefs({ defaultModel: null });
  expect(await providerOf(runtime, endpoint.id)).toMatchObject({ source: "stored", modelCount: 1 });
  await runtime.setPrefs({ endpoints: [] });
  expect(await runtime.credentials.list()).toEqual([]);
  await expect(runtime.fetchEndpointModels(endpoint.id)).rejects.toThrow("没有这个端点");
  await expect(runtime.resolveModel(`${endpoint.id}/llama`)).rejects.toThrow("已删除");
});

test.each<[string, string | null, CleanEngine | null, object | null]>([
  [
    "the default",
    "deepseek/deepseek-flash",
    null,
    { kind: "api", model: { id: "deepseek-flash" } },
  ],
  ["nothing", null, null, null],
  [
    "a coding agent by default",
    "codex/gpt/5",
    null,
    { kind: "cli", agent: "codex", model: "gpt/5", effort: "low" },
  ],
  [
    "a coding agent by choice",
    "deepseek/deepseek-flash",
    { provider: "claude", model: null, thinkingOptionId: "high" },
    { kind: "cli", agent: "claude", model: null, effort: "high" },
  ],
  [
    "a model without a key, never another one",
    "deepseek/deepseek-flash",
    { provider: "kestrilon", model: "xai/grok-4.5", thinkingOptionId: null },
    null,
  ],
])("records are read with %s", async (_, defaultModel, choice, expected) => {
  const runtime = start();
  await runtime.setPrefs({ defaultModel, defaultThinkingOptionId: "low" });
  expect([await runtime.pipelineEngineConfig(choice)]).toMatchObject([expected]);
});
