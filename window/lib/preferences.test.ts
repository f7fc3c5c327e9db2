import { act, renderHook } from "@testing-library/react";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import {
  cleanEngineOf,
  clearModelPrefsForProvider,
  getGroupPrefs,
  getModelPref,
  initTheme,
  setGroupName,
  setGroupOrder,
  setModelPref,
  ungroupCwd,
  useGroupPrefs,
  useNetwork,
  useTheme,
} from "#window/lib";

let systemIsDark: { matches: boolean; change?: () => void };
beforeEach(() => {
  localStorage.clear();
  systemIsDark ??= { matches: true };
  vi.stubGlobal("matchMedia", () =>
    Object.assign(systemIsDark, {
      addEventListener: (_: string, listener: () => void) => (systemIsDark.change = listener),
    }),
  );
});
afterEach(() => vi.unstubAllGlobals());

const system = (isDark: boolean) =>
  act(() => {
    systemIsDark.matches = isDark;
    systemIsDark.change!();
  });

test("the theme follows the system until the user chooses", () => {
  localStorage.setItem("kestrilon.theme", "blue");
  initTheme();
  const { result } = renderHook(useTheme);
  expect([result.current[0], result.current[2]]).toEqual(["dark", "system"]);
  system(false);
  expect(document.documentElement.dataset["theme"]).toBe("light");

  act(() => result.current[1]("dark"));
  system(false);
  expect([result.current[0], result.current[2]]).toEqual(["dark", "dark"]);
});

test("models are remembered for each agent, until their vendor is gone", () => {
  const both = { model: null, thinkingOptionId: null };
  setModelPref("kestrilon", { model: "deepseek/flash", thinkingOptionId: null });
  setModelPref("codex", { model: "deepseekish", thinkingOptionId: "high" });
  localStorage.setItem("kestrilon.agent.model.claude", "{broken");
  expect(getModelPref("claude")).toEqual(both);

  expect(clearModelPrefsForProvider("deepseek")).toBe(1);
  expect(getModelPref("kestrilon")).toEqual(both);
  expect(localStorage.getItem("kestrilon.agent.model.kestrilon")).toBeNull();
  expect(getModelPref("codex").model).toBe("deepseekish");

  expect(cleanEngineOf("codex")).toEqual({ provider: "codex", ...both });
  expect([cleanEngineOf(undefined), cleanEngineOf("other", "m")]).toEqual([null, null]);
});

test("groups keep what is theirs and drop what is not", () => {
  localStorage.setItem(
    "kestrilon.agent.groups",
    JSON.stringify({ order: ["/a", 1], names: { "/a": "A", "/b": 2 }, collapsed: "x" }),
  );
  expect(getGroupPrefs()).toEqual({
    order: ["/a"],
    collapsed: [],
    names: { "/a": "A" },
    ungrouped: {},
  });

  const { result } = renderHook(useGroupPrefs);
  act(() => {
    setGroupOrder(["/b", "/a"]);
    setGroupName("/a", "  ");
    ungroupCwd("/b", 5);
  });
  expect(result.current).toEqual({
    order: ["/a"],
    collapsed: [],
    names: {},
    ungrouped: { "/b": 5 },
  });
});

const hear = (type: string) => act(() => void dispatchEvent(new Event(type)));

test("the network's return is dated, once", () => {
  vi.setSystemTime(1000);
  const { result } = renderHook(useNetwork);
  hear("online");
  expect(result.current).toEqual({ online: true, recoveredAt: null });
  hear("offline");
  hear("online");
  vi.setSystemTime(2000);
  hear("online");
  expect(result.current).toEqual({ online: true, recoveredAt: 1000 });
  vi.useRealTimers();
});
