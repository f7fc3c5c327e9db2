import { afterEach, expect, test, vi } from "vitest";
import { draft, keepDraft } from "./draft.ts";

afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

test("what was being written comes back, is kept while the user writes, and is gone as soon as it is sent", async () => {
  vi.useFakeTimers();
  const set = vi.fn<(text: string) => Promise<void>>(async () => {});
  vi.stubGlobal("kestrilon", { draft: { get: async () => "Half", set } });
  await keepDraft();
  expect(draft.get()).toBe("Half");
  draft.set("Half a");
  draft.set("Half a thought");
  vi.runAllTimers();
  draft.set("Half a thought.");
  draft.set("");
  vi.runAllTimers();
  expect(set.mock.calls).toEqual([["Half a thought"], [""]]);
});
