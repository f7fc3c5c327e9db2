import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { REMEMBER } from "../sample/chatting.ts";
import { sampleModel } from "../sample/model.ts";
import { StandInVendor } from "../stand-in-vendor.ts";
import { dropText, TestProgram } from "../start.ts";

test("a first week: from an empty folder to a cited answer, an erased memory and its restore", async () => {
  await using vendor = await StandInVendor.start();
  vendor.otherwise = sampleModel;
  const env = { STAND_IN_PLATFORM: "linux" };
  const program = new TestProgram(vendor, { isNewUser: true, hasModel: false, env });
  onTestFinished(() => program.remove());
  program.lend("zenity", `echo '${join(program.home, "week.qzbackup")}'`);
  const page = await program.start();
  const press = (name: string | RegExp) => page.getByRole("button", { name, exact: true }).click();
  const tab = (name: string) => page.getByRole("tab", { name }).click();
  const says = (text: string | RegExp) => page.getByText(text).first().waitFor();
  const sidebar = page.getByRole("complementary").first();
  const rows = sidebar.getByRole("listitem");

  async function askInNewChat(question: string): Promise<void> {
    await tab("Work");
    await press("New agent session");
    await says("Nothing here yet");
    await page.getByRole("textbox", { name: /^Ask anything/ }).fill(question);
    await press("Send");
  }

  async function followCitation(): Promise<void> {
    await askInNewChat("How is Longjing brewed?");
    await page.getByRole("navigation").getByRole("button", { name: /1/ }).first().click();
    await press("Locate in source");
    const marked = () => page.evaluate(`[...(CSS.highlights.get("qz-evidence") ?? [])].join()`);
    await expect.poll(marked, { timeout: 60_000 }).toBe("Longjing wants water of 80 degrees.");
    await rows.first().getByText("Completed").waitFor();
  }

  // The guide, and a model.
  await press("Skip");
  await press("Enter Kestrilon");
  await press("+ Add provider");
  await press(/^DeepSeek/);
  await page.getByPlaceholder("API key", { exact: true }).fill("sk-right");
  await press("Save");
  await page.getByRole("radio").first().click();
  await says(/· default/);
  await press("Close settings");

  // Two files, and something that is told.
  await dropText(page, "Tea.md", "Longjing wants water of 80 degrees.");
  await dropText(page, "Kiln.txt", "Bisque is fired to 1000 degrees.");
  await press("Save to memory");
  await press("Send");
  await askInNewChat(`${REMEMBER}Granite outlasts every lighthouse keeper.`);
  await says("Saved.");
  await tab("Records");
  await expect.poll(() => rows.getByText("Done").count(), { timeout: 60_000 }).toBe(3);
  await followCitation();

  await press("Settings");
  await press("Export data");
  await press("Check and prepare backup");
  await page.getByRole("switch", { name: /^Encrypt with a password/ }).click();
  await press("Save backup file");
  await says("Complete backup saved");

  await press(/^Erase all memory/);
  await page.getByPlaceholder("Type ERASE").fill("ERASE");
  await press("Erase");
  await tab("Records");
  await sidebar.getByText("No records yet").waitFor();

  await page.reload();
  await press("Settings");
  await press("Export data");
  await press("Choose and verify backup");
  await press("Restore this backup");
  await Promise.all([page.waitForEvent("load"), press("Restore")]);
  await tab("Records");
  await expect.poll(() => rows.count(), { timeout: 60_000 }).toBe(3);
  await followCitation();
}, 300_000);
