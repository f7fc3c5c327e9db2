/*
 * Checks where settings come from and which source wins: given values, the environment,
 * environment files, then defaults. The tests share the one set of settings in this process, so
 * each ends with a reset. The last one starts child processes instead, because environment files
 * are only read before the first settings exist.
 */
import { execFileSync } from "node:child_process";
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, expect, onTestFinished, test, vi } from "vitest";
import { config, reloadConfig } from "./index.ts";

afterEach(() => {
  // Must come before the reload, which reads the environment again: a leftover "Gate" would make
  // it throw.
  vi.unstubAllEnvs();
  reloadConfig({ KESTRILON_LOCAL_MODE: "1" });
});

test("a holder of the settings sees the new ones; an invalid value changes nothing", () => {
  reloadConfig({ KESTRILON_LOCAL_MODE: "1", KESTRILON_DB_PATH: "a.db" });
  expect(config.KESTRILON_DB_PATH).toBe("a.db");
  vi.stubEnv("KESTRILON_VERIFY_MODE", "shadow");
  reloadConfig({ KESTRILON_DB_PATH: "b.db" });
  expect(config).toMatchObject({ KESTRILON_DB_PATH: "b.db", KESTRILON_VERIFY_MODE: "shadow" });
  // Differs from a valid value only in its capital letter. Parsing throws before the settings are
  // replaced, so "b.db" stays.
  vi.stubEnv("KESTRILON_VERIFY_MODE", "Gate");
  expect(() => reloadConfig({ KESTRILON_DB_PATH: "c.db" })).toThrow("KESTRILON_VERIFY_MODE");
  expect(config.KESTRILON_DB_PATH).toBe("b.db");
});

test("the launch token never reaches the environment that child processes inherit", () => {
  expect(reloadConfig({ KESTRILON_LOCAL_TOKEN: "secret" }).KESTRILON_LOCAL_TOKEN).toBe("secret");
  expect(Object.values(process.env)).not.toContain("secret");
});

// Number("") is 0, so an empty text fails as not positive, just as "0" does; "2.5" fails as not
// whole.
test.each(["0", "", "2.5"])("a count of %j is refused", (value) => {
  expect(() => reloadConfig({ KESTRILON_INGEST_CONCURRENCY: value })).toThrow("INGEST_CONCURRENCY");
});

// These keys fall back instead of throwing: 0 || 4 gives 4, and "eight" becomes NaN, which PORT's
// catch turns into 8787.
test.each([
  ["KESTRILON_EXTRACT_CONCURRENCY", "0", 4],
  ["PORT", "eight", 8787],
  ["PORT", "8080", 8080],
] as const)("%s set to %j", (key, value, expected) => {
  expect(reloadConfig({ [key]: value })[key]).toBe(expected);
});

test("environment files fill the gaps of the environment, except in local mode", () => {
  const cwd = mkdtempSync(join(tmpdir(), "configuration-"));
  onTestFinished(() => rmSync(cwd, { recursive: true }));
  writeFileSync(join(cwd, ".env.local"), "PORT=1\nDATA_DIR=local\n");
  writeFileSync(join(cwd, ".env"), "PORT=2\nDATA_DIR=all\nKESTRILON_DB_DIR=all\n");
  const door = JSON.stringify(import.meta.resolve("./index.ts"));
  const read = (env: Record<string, string>) => {
    // Import first: only the use of a setting may read the files.
    const script = `const { config } = await import(${door});
      if (process.env.DATA_DIR) throw new Error("read on import");
      console.log(config.PORT, config.DATA_DIR, config.KESTRILON_DB_DIR);`;
    const args = ["--input-type=module", "--eval", script];
    // `env` replaces the whole environment of the child, so nothing set for the test run leaks in,
    // and `cwd` decides which files it finds.
    return execFileSync(process.execPath, args, { cwd, env, encoding: "utf8" }).trim();
  };
  // PORT comes from the environment, DATA_DIR from ".env.local", which is read first and not
  // overwritten, and the last from ".env", the only file that has it.
  expect(read({ PORT: "3" })).toBe("3 local all");
  expect(read({ PORT: "3", KESTRILON_LOCAL_MODE: "1" })).toBe("3 .data .data/db");
});
