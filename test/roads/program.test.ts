import { mkdirSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { createSqliteStore, openDb } from "#store";
import { readingModel } from "../reading-model.ts";
import { StandInVendor } from "../stand-in-vendor.ts";
import { dropPaths, TestProgram } from "../start.ts";

test("a dropped file is read into memories and is there after a restart", async () => {
  await using vendor = await StandInVendor.start();
  vendor.otherwise = readingModel;
  const program = new TestProgram(vendor);
  const folder = mkdtempSync(join(tmpdir(), "kestrilon-dropped-"));
  onTestFinished(async () => {
    await program.remove();
    rmSync(folder, { recursive: true });
  });
  const file = join(folder, "Lighthouse.md");
  writeFileSync(file, "# Trip\n\nLighthouses were built of granite.");

  const first = await program.start();
  await first.getByText("No memories yet").waitFor();
  await dropPaths(first, [file]);
  await first.getByRole("button", { name: "Save to memory" }).click();
  await first.getByRole("textbox").press("Enter");
  const card = first.getByRole("region", { name: "Cleanup" });
  await card.getByText("1 knowledge · 0 insights · 0 memories").waitFor();
  await first.getByRole("tab", { name: "Records" }).click();
  await first.getByRole("complementary").getByText("Done").waitFor();

  // A second start hands over to the first.
  expect(await program.run()).toBe(0);
  await first.getByRole("button", { name: "Settings" }).click();
  await first.getByText("繁體中文").click();
  await first.getByText("已完成").waitFor();
  expect(await program.stop()).toEqual([0]);

  const second = await program.start();
  await second.getByRole("tab", { name: "記錄" }).click();
  await second.getByText("已完成").waitFor();
  expect(await second.locator("html").getAttribute("lang")).toBe("zh-Hant");
  expect(await program.stop()).toEqual([0]);
});

test.each([
  ["another version's", "older version"],
  ["damaged", "file is damaged"],
])("a library that is %s is set aside in the settings", async (state, reason) => {
  await using vendor = await StandInVendor.start();
  const program = new TestProgram(vendor);
  onTestFinished(() => program.remove());
  const folder = join(program.userData, "profiles", "default", "data");
  mkdirSync(folder, { recursive: true });
  const path = join(folder, "kestrilon.db");
  if (state === "damaged") writeFileSync(path, "No library".repeat(100));
  else {
    const library = createSqliteStore("local", path, openDb(path));
    library.meta.set("schema_version", "2");
    library.close();
  }

  const page = await program.start();
  await page.getByText(reason).waitFor();
  await page.getByRole("button", { name: "Settings" }).click();
  await page.getByRole("button", { name: "Rebuild memory library" }).click();
  const question = page.getByRole("dialog");
  await question.getByRole("button", { name: "Rebuild memory library" }).click();
  await expect.poll(() => page.getByRole("definition").allTextContents()).toEqual(["0", "0", "0"]);
  await page.getByRole("button", { name: "Close settings" }).click();
  await page.getByText("No memories yet").waitFor();
  expect(readdirSync(folder).filter((name) => name.endsWith(".bak"))).toHaveLength(1);
});
