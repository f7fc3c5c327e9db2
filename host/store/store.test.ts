import { expect, test } from "vitest";
import { openDb } from "./open.ts";
import { createSqliteStore } from "./store.ts";
import { openTestStore } from "#test/samples/store";

test("closing calls each listener once, also late ones, and closes whatever they do", () => {
  const store = openTestStore();
  const calls: string[] = [];
  const unregister = store.onClose(() => calls.push("removed"));
  const first = store.onClose(() => {
    first();
    calls.push("first");
  });
  store.onClose(() => {
    throw new Error("listener");
  });
  unregister();
  expect(() => store.close()).toThrow("listener");
  store.close();
  expect(calls).toEqual(["first"]);
  store.onClose(() => calls.push("late"));
  expect(calls).toEqual(["first", "late"]);
  expect(() => store.meta.get("library_id")).toThrow("finalized");
});

test("a durable transaction syncs to the disk and leaves the connection as it was", () => {
  const db = openDb(":memory:");
  const store = createSqliteStore("local", ":memory:", db);
  const levels = () =>
    ["synchronous", "fullfsync"].map((name) => db.prepare(`PRAGMA ${name}`).values()[0]![0]);
  const before = levels();
  expect(store.transaction(levels, { durable: true })).toEqual([2, 1]);
  expect(() => store.transaction(() => JSON.parse("no"), { durable: true })).toThrow("JSON");
  expect(levels()).toEqual(before);
});

test("settings are read one by one, all together and by prefix", () => {
  const { settings } = openTestStore();
  settings.set("memory-usage:b", { n: 1 });
  settings.set("memory-usage:a", null);
  settings.set("profile", "other");
  expect(settings.get("memory-usage:b")).toEqual({ n: 1 });
  expect(settings.get("memory-usage:a")).toBeNull();
  expect([...settings.withPrefix("memory-usage:")]).toEqual([
    ["memory-usage:a", null],
    ["memory-usage:b", { n: 1 }],
  ]);
  settings.delete("memory-usage:a");
  expect(settings.all()).toEqual({ "memory-usage:b": { n: 1 }, profile: "other" });
});
