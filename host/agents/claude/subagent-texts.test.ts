import { expect, onTestFinished, test, vi } from "vitest";
import type { SessionSink } from "#sessions";
import { SubagentTexts } from "./subagent-texts.ts";

test("a talkative sub-agent causes four events a second, and no word is lost", () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const emit = vi.fn<SessionSink["emit"]>();
  const texts = new SubagentTexts({ emit });
  const words = Array.from({ length: 99 }, (_, n) => `word${n}`);
  for (const word of words) {
    texts.add("call", word);
    vi.advanceTimersByTime(10);
  }
  expect(emit).toHaveBeenCalledTimes(4);
  texts.flush();
  expect(JSON.stringify(emit.mock.calls).match(/word\d+/g)).toEqual(words);
  expect(vi.getTimerCount()).toBe(0);
});
