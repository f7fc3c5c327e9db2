import { afterEach, expect, test, vi } from "vitest";

afterEach(() => {
  vi.restoreAllMocks();
  vi.resetModules();
});

test("what is being written is there again when the program has ended meanwhile", async () => {
  const { draft } = await import("./draft.ts");
  draft.set("Half a thought");
  vi.resetModules();
  const next = await import("./draft.ts");
  expect(next.draft.get()).toBe("Half a thought");
  next.draft.set("");
  vi.resetModules();
  expect((await import("./draft.ts")).draft.get()).toBe("");
});

test("a browser that is told to store nothing lets the user write all the same", async () => {
  vi.spyOn(window, "localStorage", "get").mockImplementation(() => {
    throw new DOMException("Access is denied", "SecurityError");
  });
  const { appendToDraft, draft } = await import("./draft.ts");
  appendToDraft("Half a thought");
  expect(draft.get()).toBe("Half a thought");
});
