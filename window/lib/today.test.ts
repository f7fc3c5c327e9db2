import { act, renderHook } from "@testing-library/react";
import { expect, onTestFinished, test, vi } from "vitest";
import { useRelativeDay } from "./today.ts";

test("what is on the screen over midnight was yesterday, also when the computer slept meanwhile", () => {
  const evening = new Date(2026, 6, 20, 22, 5);
  vi.useFakeTimers({ now: evening });
  onTestFinished(() => void vi.useRealTimers());
  const { result } = renderHook(() => useRelativeDay(evening.toISOString()));
  expect(result.current).toBe("今天 22:05");
  vi.setSystemTime(new Date(2026, 6, 21, 8));
  act(() => void vi.advanceTimersByTime(60_000));
  expect(result.current).toBe("昨天");
});
