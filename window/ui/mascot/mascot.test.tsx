import { act, cleanup, render } from "@testing-library/react";
import type { ReactNode } from "react";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { InSight } from "./in-sight.tsx";
import { Mascot, SCENE } from "./mascot.tsx";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => {
  cleanup();
  vi.useRealTimers();
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});

async function shown(page: ReactNode) {
  const view = render(page);
  await act(() => Promise.all(Object.values(SCENE).map(({ load }) => load())));
  return view;
}
const part = (name: string) => document.querySelector<HTMLElement>(`[data-part="${name}"]`)!;
const spiralAngle = () => Number(/rotate\((.+?)deg/.exec(part("spiral").style.transform)![1]);
const dazed = (isInSight: boolean) => (
  <InSight when={isInSight}>
    <Mascot variant="network" />
  </InSight>
);

test("a covered picture asks for no frames, and then shows the time that really went by", async () => {
  const { rerender, unmount } = await shown(dazed(true));
  const angles = new Set<number>();
  for (let ms = 0; ms < 1000; ms++) {
    vi.advanceTimersByTime(1);
    angles.add(spiralAngle());
  }
  expect(angles.size).toBeGreaterThan(15);
  expect(angles.size).toBeLessThanOrEqual(32);

  rerender(dazed(false));
  expect(vi.getTimerCount()).toBe(0);
  vi.advanceTimersByTime(1000);
  rerender(dazed(true));
  vi.advanceTimersToNextFrame();
  expect(spiralAngle()).toBeCloseTo(200, -1);

  unmount();
  expect(vi.getTimerCount()).toBe(0);
});

test("the clock rests while the window is hidden", async () => {
  await shown(dazed(true));
  const hidden = vi.spyOn(document, "hidden", "get");
  for (const isHidden of [true, false]) {
    hidden.mockReturnValue(isHidden);
    document.dispatchEvent(new Event("visibilitychange"));
    expect(vi.getTimerCount()).toBe(isHidden ? 0 : 1);
  }
});

test("under reduced motion every scene stands in its still pose", async () => {
  vi.stubGlobal("matchMedia", () => Object.assign(new EventTarget(), { matches: true }));
  await shown(
    (["error", "loading", "done", "peeking"] as const).map((name) => (
      <Mascot key={name} variant={name} />
    )),
  );
  expect(vi.getTimerCount()).toBe(0);
  const opacities = ["alarm", "confetti-3", "badge", "drop-0", "glint"].map((name) =>
    Number(part(name).style.opacity || 1),
  );
  expect(opacities).toEqual([1, 1, 1, 0, 0]);
  expect(part("check").style.strokeDashoffset).toBe("");
  expect(part("peeker").style.transform).toMatch(/^translate\(0[.0]*px\)/);
});

test("a figure's colours are its own, and its box has its size at once", async () => {
  const { getAllByRole } = await shown([
    <Mascot key="a" variant="kite" />,
    <Mascot key="b" variant="error" size={88} />,
  ]);
  const figures = getAllByRole("img", { name: "kestrilon" });
  expect(figures.map(({ style }) => style.width)).toEqual(["23px", "57px"]);
  for (const figure of figures) {
    const references = [...figure.innerHTML.matchAll(/(?:url\(|href=")#([\w-]+)/g)];
    expect(references.length).toBeGreaterThan(3);
    for (const [, id] of references)
      expect(figure.contains(document.getElementById(id!))).toBe(true);
  }
});
