import { afterEach, expect, test, vi } from "vitest";
import { draft, keepDraft } from "./draft.ts";

afterEach(() => void vi.unstubAllGlobals());

test("what was being written comes back, and the host keeps it until it is sent", async () => {
  const set = vi.fn<(text: string) => Promise<void>>(async () => {});
  vi.stubGlobal("kestrilon", { draft: { get: async () => "Half", set } });
  await keepDraft();
  expect(draft.get()).toBe("Half");
  draft.set("Half a thought");
  draft.set("");
  expect(set.mock.calls).toEqual([["Half a thought"], [""]]);
});
