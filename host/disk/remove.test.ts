import { expect, test, vi } from "vitest";

const removal = vi.hoisted(() => ({ failures: 0, code: "" }));
vi.mock(import("node:fs/promises"), async (original) => ({
  ...(await original()),
  rm: async () => {
    if (removal.failures-- > 0) throw Object.assign(new Error("In use"), { code: removal.code });
  },
}));
vi.mock("node:timers/promises", () => ({ setTimeout: async () => {} }));

test.for([
  ["win32", "EBUSY", "is waited for"],
  ["win32", "EPERM", "is waited for"],
  ["linux", "ENOTEMPTY", "is waited for"],
  ["linux", "EACCES", "fails"],
  ["darwin", "EPERM", "fails"],
] as const)("on %s a removal that meets %s %s", async ([platform, code, outcome]) => {
  vi.spyOn(process, "platform", "get").mockReturnValue(platform);
  const { removeWhenFree } = await import("./index.ts");
  Object.assign(removal, { code, failures: 2 });
  const removed = removeWhenFree("folder").then(() => "is waited for");
  expect(await removed.catch(() => "fails")).toBe(outcome);
});
