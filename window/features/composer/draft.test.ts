import { afterEach, expect, test, vi } from "vitest";
import { draft, keepDraft, sendOff } from "./draft.ts";

afterEach(() => void vi.unstubAllGlobals());

test("what was being written comes back, and the host keeps it until a chat has it", async () => {
  const set = vi.fn<(text: string) => Promise<void>>(async () => {});
  vi.stubGlobal("kestrilon", { draft: { get: async () => "Half", set } });
  await keepDraft();
  expect(draft.get()).toBe("Half");
  const kept = async () => {
    await Promise.resolve();
    return set.mock.lastCall?.[0];
  };
  const [first, second] = [Promise.withResolvers<boolean>(), Promise.withResolvers<boolean>()];
  const sent = sendOff("Half", () => first.promise);
  const refused = sendOff("Half", () => second.promise);
  draft.set("Written meanwhile");
  expect(await kept()).toBe("Half\nHalf\nWritten meanwhile");
  first.resolve(true);
  await sent;
  expect(await kept()).toBe("Half\nWritten meanwhile");
  second.reject(new Error("refused"));
  await refused;
  expect([await kept(), draft.get()]).toEqual(Array(2).fill("Written meanwhile\nHalf"));
  draft.set("");
  expect(await kept()).toBe("");
});
