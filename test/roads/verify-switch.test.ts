/*
 * Runs the same kind of reading twice, before and after the user switches the verifier on, and
 * compares what the backend was asked and what became of the record. The vendor supplies the
 * readings and the backend the verdicts, so both have to stand before the program starts.
 */
import { expect, test } from "vitest";
import { ingestRoutes, sourceRoutes } from "#api";
import { RELAY_PROVIDER_ID } from "#models";
import { readingModel } from "../reading-model.ts";
import { userOf } from "../sample/user.ts";
import { ACCESS_KEY, StandInBackend } from "../stand-in-backend.ts";
import { StandInVendor } from "../stand-in-vendor.ts";
import { TestProgram } from "../start.ts";
import { verdicts } from "../verdicts.ts";

test("nothing goes to the verifier until the user switches it on; then it keeps back what it doubts", async ({
  onTestFinished,
}) => {
  await using vendor = await StandInVendor.start();
  await using backend = await StandInBackend.start({ vendor });
  vendor.otherwise = readingModel;
  // Only the id `a1.unsupported` gets a doubt, of 0.9, which comes back as "90%" in the record's
  // error; other ids get 0.
  backend.verifier = verdicts((id) => (id === "a1.unsupported" ? 0.9 : 0));
  const program = new TestProgram(vendor, { backend });
  onTestFinished(() => program.remove());
  const page = await program.start();
  const user = await userOf(page);
  await user.harness.rpc("credential/set", { provider: RELAY_PROVIDER_ID, apiKey: ACCESS_KEY });

  // The record is fetched only after its job has ended, since its status is not settled sooner.
  async function read(content: string) {
    const items = [{ mediaType: "document", ingestVia: "paste", content } as const];
    const job = (await user.ask(ingestRoutes.ingest, { body: { items } })).body;
    await user.jobEnd(job);
    return (await user.ask(sourceRoutes.detail, { params: job.accepted[0]! })).body;
  }

  expect(await read("Lighthouses are built of granite.")).toMatchObject({ extractStatus: "done" });
  // Not even a question about the verifier's status may go out while it is off.
  expect([...backend.asked("verify"), ...backend.asked("verifyStatus")]).toEqual([]);
  expect(await page.evaluate("kestrilon.getVerifyStatus()")).toEqual({
    offered: true,
    enabled: false,
  });

  expect(await page.evaluate("kestrilon.setVerifyEnabled(true)")).toEqual({
    offered: true,
    enabled: true,
  });
  // The doubted record fails as a whole: its asset count is 0.
  expect(await read("Windmills are built of cheese.")).toMatchObject({
    extractStatus: "failed",
    failKind: "quality",
    lastError: expect.stringContaining('"Windmills" unsupported 90%'),
    assetCount: 0,
  });
});
