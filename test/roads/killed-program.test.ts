import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test } from "vitest";
import { SeededRandom } from "../../bench/helpers/random.ts";
import { faultsIn, killLoop } from "../kill-loop.ts";

/** Three libraries side by side, each through ten kills. */
test.concurrent.each([1, 2, 3])(
  "nothing is lost or doubled when the program is killed again and again (%i)",
  async (seed) => {
    const random = new SeededRandom(seed);
    const folder = mkdtempSync(join(tmpdir(), "kestrilon-killed-"));
    const lifetime = () => random.below(200);
    const loop = { folder, kills: 10, filesPerBatch: 3, callTime: 5, lifetime };
    try {
      await killLoop(loop);
      expect(faultsIn(loop)).toEqual([]);
    } finally {
      rmSync(folder, { recursive: true });
    }
  },
);
