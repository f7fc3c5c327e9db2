import { afterEach, expect, test, vi } from "vitest";
import { afterAwake } from "./index.ts";

afterEach(() => void vi.useRealTimers());

test("a computer that sleeps doesn't use up the time of what is under way", () => {
  vi.useFakeTimers();
  const act = vi.fn<() => void>();
  afterAwake(60_000, act);
  // After a sleep every timer that waits goes off once, however long it would have waited.
  vi.advanceTimersToNextTimer();
  vi.advanceTimersByTime(58_999);
  expect(act).not.toHaveBeenCalled();
  vi.advanceTimersByTime(1);
  expect(act).toHaveBeenCalledOnce();

  afterAwake(60_000, act)();
  vi.runAllTimers();
  expect(act).toHaveBeenCalledOnce();
});
