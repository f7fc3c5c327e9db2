/*
 * Runs a `FrameLoop` on fake timers with a stubbed `matchMedia`, to see whether an idle scene goes
 * on drawing.
 */
import { afterEach, expect, test, vi } from "vitest";
import { FrameLoop } from "./frame-loop.ts";

afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

test.each([
  ["goes on", false],
  ["comes to rest", true],
])("a scene that nobody uses %s when reduced motion is %s", (_, isReduced) => {
  vi.useFakeTimers();
  vi.stubGlobal("matchMedia", () => ({ matches: isReduced, addEventListener: () => {} }));
  const draw = vi.fn<() => void>();
  const loop = new FrameLoop({ draw, isCovered: () => false, isBusy: () => false });
  const framesOf = (ms: number) => {
    draw.mockClear();
    vi.advanceTimersByTime(ms);
    return draw.mock.calls.length > 0;
  };
  loop.touch();
  expect(framesOf(1000)).toBe(true);
  // Brings the time since the touch to 2000 ms, past the 1200 ms after which a scene is idle, so
  // the next second measures idleness alone.
  framesOf(1000);
  expect(framesOf(1000)).toBe(!isReduced);
  loop.touch();
  expect(framesOf(100)).toBe(true);
  loop.destroy();
});
