import { mkdtempDisposableSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, expect, test, vi } from "vitest";
import type { BackendClient } from "#backend";
import { verifySwitch } from "./verify-switch.ts";

afterEach(() => void vi.useRealTimers());

test("a silent backend offers nothing after ten seconds, and is asked again after five minutes", async () => {
  vi.useFakeTimers();
  using folder = mkdtempDisposableSync(join(tmpdir(), "kestrilon-verify-"));
  const call = vi
    .fn<BackendClient["call"]>()
    .mockImplementationOnce(
      (_, options) =>
        new Promise((_answer, fail) => options!.signal!.addEventListener("abort", fail)),
    )
    .mockResolvedValue({ enabled: true });
  const { verifyStatus, setVerifyEnabled } = verifySwitch(folder.path, { call });

  const first = setVerifyEnabled(true);
  await vi.advanceTimersByTimeAsync(10_000);
  expect(await first).toEqual({ offered: false, enabled: true });
  expect(await setVerifyEnabled("true")).toEqual({ offered: false, enabled: false });
  await vi.advanceTimersByTimeAsync(300_000);
  expect(await verifyStatus()).toEqual({ offered: true, enabled: false });
});
