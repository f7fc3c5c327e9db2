import { expect, test, vi } from "vitest";

test("a browser that is told to store nothing lets the user write all the same", async () => {
  vi.spyOn(window, "sessionStorage", "get").mockImplementation(() => {
    throw new DOMException("Access is denied", "SecurityError");
  });
  const { appendToDraft, draft } = await import("./draft.ts");
  appendToDraft("Half a thought");
  expect(draft.get()).toBe("Half a thought");
});
