import { expect, test, vi } from "vitest";

test("a narrow window folds the sidebar away, and only that comes back when it grows", async () => {
  let resize!: (change: { matches: boolean }) => void;
  const addEventListener = (_: string, listener: typeof resize) => (resize = listener);
  vi.stubGlobal("matchMedia", () => ({ matches: false, addEventListener }));
  const { folded } = await import("./page-state.ts");
  const afterResizing = (...widths: ("narrow" | "wide")[]) => {
    for (const width of widths) resize({ matches: width === "narrow" });
    return folded.get();
  };
  expect([afterResizing("narrow"), afterResizing("wide")]).toEqual([true, false]);
  folded.set(true);
  expect(afterResizing("narrow", "wide")).toBe(true);
  folded.set(false);
  afterResizing("narrow");
  folded.set(false);
  folded.set(true);
  expect(afterResizing("wide")).toBe(true);
});
