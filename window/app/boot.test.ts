import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { getLocale } from "#window/lib";
import { boot, fetchServerInfo } from "./boot.ts";

// They would still be loading when the tests are over.
vi.mock("./screens.tsx", () => ({}));

const info = { origin: "http://127.0.0.1:1", token: "t", home: "/home/me" };
const getServerInfo = vi.fn<() => Promise<typeof info>>();
const getDesktopState = vi.fn<() => Promise<object>>();

beforeEach(() => {
  vi.useFakeTimers();
  getServerInfo.mockReset().mockResolvedValue(info);
  getDesktopState.mockReset().mockResolvedValue({});
  vi.stubGlobal("kestrilon", {
    getServerInfo,
    getDesktopState,
    getLocale: () => Promise.resolve("en"),
  });
  vi.stubGlobal("matchMedia", () => ({ matches: true, addEventListener: () => {} }));
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

test("the host has three seconds to open the library", async () => {
  const begin = Date.now();
  getServerInfo.mockRejectedValueOnce(new Error("1")).mockRejectedValueOnce(new Error("2"));
  const late = fetchServerInfo();
  await vi.runAllTimersAsync();
  expect([await late, Date.now() - begin]).toEqual([info, 600]);

  let attempt = 0;
  getServerInfo.mockReset().mockImplementation(() => Promise.reject(new Error(String(++attempt))));
  const never = fetchServerInfo().catch((error: Error) => error.message);
  await vi.runAllTimersAsync();
  expect(await never).toBe("10");
});

test("a state that cannot be read ends the start at once, with no screen drawn", async () => {
  getServerInfo.mockRejectedValue(new Error("not yet"));
  getDesktopState.mockRejectedValue(new Error("no state"));
  const mount = document.createElement("div");
  await expect(boot(mount)).rejects.toThrow("no state");
  await vi.runAllTimersAsync();
  expect([mount.textContent.trim(), getLocale()]).toEqual(["Kestrilon", "zh"]);
});

test("a window that loads during a backup says so, and asks again until it is over", async () => {
  vi.useRealTimers();
  getDesktopState
    .mockRejectedValueOnce(new Error("backup_busy"))
    .mockRejectedValue(new Error("asked again"));
  const mount = document.createElement("div");
  await expect(boot(mount)).rejects.toThrow("asked again");
  expect(mount.textContent).toBe("A backup or restore is in progress. Try again shortly.");
});
