import { afterEach, expect, test, vi } from "vitest";
import { config, reloadConfig } from "./index.ts";

afterEach(() => {
  vi.unstubAllEnvs();
  reloadConfig({ KESTRILON_LOCAL_MODE: "1" });
});

test("a holder of the settings sees the new ones; an invalid value changes nothing", () => {
  reloadConfig({ KESTRILON_LOCAL_MODE: "1", KESTRILON_DB_PATH: "a.db" });
  expect(config.KESTRILON_DB_PATH).toBe("a.db");
  vi.stubEnv("KESTRILON_VERIFY_MODE", "shadow");
  reloadConfig({ KESTRILON_DB_PATH: "b.db" });
  expect(config).toMatchObject({ KESTRILON_DB_PATH: "b.db", KESTRILON_VERIFY_MODE: "shadow" });
  vi.stubEnv("KESTRILON_VERIFY_MODE", "Gate");
  expect(() => reloadConfig({ KESTRILON_DB_PATH: "c.db" })).toThrow("KESTRILON_VERIFY_MODE");
  expect(config.KESTRILON_DB_PATH).toBe("b.db");
});

test("the launch token never reaches the environment that child processes inherit", () => {
  expect(reloadConfig({ KESTRILON_LOCAL_TOKEN: "secret" }).KESTRILON_LOCAL_TOKEN).toBe("secret");
  expect(Object.values(process.env)).not.toContain("secret");
});

test.each(["0", "", "2.5"])("a count of %j is refused", (value) => {
  expect(() => reloadConfig({ KESTRILON_INGEST_CONCURRENCY: value })).toThrow("INGEST_CONCURRENCY");
});

test.each([
  ["KESTRILON_EXTRACT_CONCURRENCY", "0", 4],
  ["PORT", "eight", 8787],
  ["PORT", "8080", 8080],
] as const)("%s set to %j", (key, value, expected) => {
  expect(reloadConfig({ [key]: value })[key]).toBe(expected);
});
