import { expect, test } from "vitest";
import { emptyChanged } from "./changes.ts";
import { openTestStore } from "#test/samples/store";

test("the log holds the last 500 revisions, and a failed write takes its revision back", () => {
  const store = openTestStore();
  const { changes } = store;
  const changed = { ...emptyChanged(), nodeIds: ["node"] };
  const at = "2026-01-01T00:00:00.000Z";
  expect(changes.currentRevision()).toBe(0);
  store.transaction(() => {
    for (let n = 0; n < 501; n += 1) changes.bump(changed, `write ${n}`, at);
  });
  expect(() =>
    store.transaction(() => {
      changes.bump(changed, "lost", at);
      return JSON.parse("fails") as null;
    }),
  ).toThrow("JSON");
  expect(changes.currentRevision()).toBe(501);
  const log = changes.listSince(0);
  expect([log.length, log[0]!.revision]).toEqual([500, 2]);
  expect(changes.listSince(500)).toEqual([{ revision: 501, changed, reason: "write 500", at }]);
  store.meta.set("memory_revision", "damaged");
  expect(changes.currentRevision()).toBe(0);
});
