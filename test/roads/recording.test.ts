import { writeFileSync } from "node:fs";
import { join } from "node:path";
import type { Page } from "playwright-core";
import { expect, onTestFinished, test } from "vitest";
import { routes, type ServerInfo } from "#api";
import { clientOf } from "../library-client.ts";
import { readingModel } from "../reading-model.ts";
import { wav } from "../samples/recording.ts";
import { ACCESS_KEY, StandInBackend, type Step } from "../stand-in-backend.ts";
import { StandInVendor } from "../stand-in-vendor.ts";
import { dropPaths, TestProgram } from "../start.ts";

const press = (page: Page, name: string | RegExp) =>
  page.getByRole("button", { name, exact: true }).first().click();
const show = (page: Page, search: string) =>
  page.evaluate(`location.hash = "#/workspace?${search}"`);

async function records(page: Page) {
  const { ask } = clientOf(await page.evaluate<ServerInfo>("kestrilon.getServerInfo()"));
  return (await ask(routes.sources.list)).body.items;
}

async function enterAccessKey(page: Page): Promise<void> {
  await press(page, "Settings");
  await press(page, "Model access");
  const card = page.getByRole("listitem").filter({ hasText: /^Kestrilon/ });
  await card.getByRole("button", { name: "Add key" }).click();
  await card.locator("input").fill(ACCESS_KEY);
  await press(page, "Save");
  // "Replace" appears on the card once the key is stored; closing the settings before that could
  // leave the next step without a key.
  await card.getByRole("button", { name: "Replace" }).waitFor();
  await press(page, "Close settings");
}

test("a recording waits for the access key, outlives three kills and becomes one conversation", async () => {
  // Both are released in reverse order when the function ends, so the backend goes before the
  // vendor that it was given.
  await using vendor = await StandInVendor.start();
  await using backend = await StandInBackend.start({ vendor });
  vendor.otherwise = readingModel;
  const program = new TestProgram(vendor, { backend });
  onTestFinished(() => program.remove());
  let page = await program.start();
  expect(await page.evaluate("kestrilon.probeBackend()")).toBe(true);

  const file = join(program.home, "Launch.wav");
  writeFileSync(file, wav(65));
  await dropPaths(page, [file]);
  await press(page, "Save to memory");
  await page.getByRole("textbox").press("Enter");
  await page.getByText("Set your Kestrilon access key").first().waitFor();

  await enterAccessKey(page);

  /** Kills the program while it waits for a step, which then never happens. */
  async function killAt(step: Step): Promise<void> {
    // The count runs over all starts, so exactly 1 means that the program now waits in this step
    // and that no earlier start got this far.
    await expect.poll(() => backend.asked(step).length).toBe(1);
    // Listening has to begin before the kill, or the close could pass unnoticed and the wait would
    // run out.
    const windowGone = page.waitForEvent("close");
    await Promise.all([program.stop("SIGKILL"), windowGone]);
  }
  // Each silence serves for one request, which is why the start after a kill gets past that step
  // and stops at the next one. All three must be set before "Retry" sets the work going.
  backend.fail("upload", "silence");
  backend.fail("start", "silence");
  backend.fail("ack", "silence");
  const { sourceId } = (await records(page))[0]!;
  await press(page, "Retry");
  await killAt("upload");
  page = await program.start();
  await killAt("start");
  page = await program.start();
  await killAt("ack");

  page = await program.start();
  // The list must match in length too, so a second record made by one of the restarts would fail
  // here.
  await expect
    .poll(() => records(page))
    .toMatchObject([
      {
        durationSec: 65,
        extractStatus: "done",
        assetCount: expect.toSatisfy((count) => count > 0),
      },
    ]);
  await show(page, `source=${sourceId}&file=source:${sourceId}`);
  await page.getByText("I prefer Friday for the launch").first().waitFor();
  // One entry means one task in spite of four starts; 65 seconds of sound are announced as 65,000
  // ms. The two uploads below are the silenced one and its repetition, and no task is left behind.
  expect(backend.asked("create").map(({ body }) => body.durationMs)).toEqual([65_000]);
  expect([backend.asked("upload").length, backend.tasks.size]).toEqual([2, 0]);
});

test("the access key opens the maker's models, also on a computer without a keychain", async () => {
  await using vendor = await StandInVendor.start();
  await using backend = await StandInBackend.start({ vendor });
  vendor.models = [{ id: "gpt-6.1-sol" }];
  vendor.otherwise = "The relay answers.";
  const program = new TestProgram(vendor, { backend, hasKeychain: false });
  onTestFinished(() => program.remove());
  const page = await program.start();
  await enterAccessKey(page);
  await show(page, "agent=new");
  await press(page, /Reader/);
  await page.getByText("GPT-6.1 Sol").click();
  await page.getByRole("textbox").fill("Who answers?");
  await page.getByRole("textbox").press("Enter");
  await page.getByRole("main").getByText("The relay answers.").waitFor();
  expect(backend.asked("chat")[0]?.body.model).toBe("gpt-6.1-sol");
  const relayed = [...backend.asked("models"), ...backend.asked("chat")];
  // A set of one value proves that model lists and chats alike carried the region: a request
  // without the header would add `undefined`, and no requests at all would leave the set empty.
  expect(new Set(relayed.map(({ headers }) => headers["x-region"]))).toEqual(new Set(["global"]));
});
