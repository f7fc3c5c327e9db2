import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createResumeWaiting } from "./resume-waiting.ts";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

const rpc = (method: string) =>
  new Request("http://localhost/harness/rpc", { method: "POST", body: JSON.stringify({ method }) });

test("changes of the models wake waiting records once, when a model can be used", async () => {
  let ready = false;
  const resume = vi.fn<() => Promise<void>>(async () => {});
  const waiting = createResumeWaiting(async () => ready, resume);

  waiting.touch();
  await vi.advanceTimersByTimeAsync(400);
  expect(resume).not.toHaveBeenCalled();

  ready = true;
  await waiting.onRpc(rpc("session/list"));
  await waiting.onRpc(new Request("http://localhost/harness/rpc"));
  await waiting.onRpc(new Request("http://localhost/", { method: "POST", body: "{" }));
  await vi.advanceTimersByTimeAsync(400);
  expect(resume).not.toHaveBeenCalled();

  for (const method of ["credential/set", "prefs/set", "prefs/set"])
    await waiting.onRpc(rpc(method));
  await vi.advanceTimersByTimeAsync(400);
  expect(resume).toHaveBeenCalledTimes(1);

  waiting.touch();
  waiting.dispose();
  await vi.advanceTimersByTimeAsync(400);
  expect(resume).toHaveBeenCalledTimes(1);
});
