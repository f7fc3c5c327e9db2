import { expect, onTestFinished, test, vi } from "vitest";
import { ReaderProcesses } from "./reader-process.ts";

const script = new URL("../../../test/samples/reader-worker.ts", import.meta.url);
const ROOMY = { ms: 50_000, memoryMb: 400 };

test.each([
  ["fails", "throw", {}, "unreadable"],
  ["dies", "die", {}, "file reader ended"],
  ["never ends", "spin", { limits: { ...ROOMY, ms: 50 } }, "limit of time"],
  ["grows", "grow", {}, "limit of memory"],
  ["is given up", "spin", { giveUp: true }, "given up"],
])(
  "a reader that %s is ended, and the next file gets a new one",
  async (_, task, options, error) => {
    const readers = new ReaderProcesses<string, string>(script);
    const pid = () => readers.run<number>("pid", { limits: ROOMY });
    const first = await pid();
    expect(await pid()).toBe(first);

    const stop = new AbortController();
    const reading = readers.run(task, { limits: ROOMY, signal: stop.signal, ...options });
    if ("giveUp" in options) stop.abort(new Error("given up"));
    await expect(reading).rejects.toThrow(error);
    await expect
      .poll(() => Promise.try(() => process.kill(first, 0)).catch(() => false))
      .toBe(false);
    expect(await pid()).not.toBe(first);
  },
);

test("a reader knows the user's time zone, and none of the user's keys", async () => {
  vi.stubEnv("TZ", "Asia/Shanghai").stubEnv("VENDOR_API_KEY", "secret");
  onTestFinished(() => void vi.unstubAllEnvs());
  const env = await new ReaderProcesses<string, string>(script).run("env", { limits: ROOMY });
  expect(env).toHaveProperty("TZ", "Asia/Shanghai");
  expect(env).not.toHaveProperty("VENDOR_API_KEY");
});
