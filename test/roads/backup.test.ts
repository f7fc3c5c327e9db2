import { readdirSync, readFileSync, writeFileSync } from "node:fs";
import { join, relative } from "node:path";
import type { Page } from "playwright-core";
import { beforeAll, expect, onTestFinished, test } from "vitest";
import { sourceRoutes, type ProfileList, type ServerInfo } from "#api";
import { sampleLibrary } from "../sample/library.ts";
import { clientOf } from "../library-client.ts";
import { openSample } from "../sample/index.ts";
import { changeProfile, TestProgram } from "../start.ts";

// Making the sample takes long, and is no part of a test's own time.
beforeAll(sampleLibrary);

const env = { STAND_IN_PLATFORM: "linux" };
const press = (page: Page, name: string) => page.getByRole("button", { name, exact: true }).click();

async function openExport(page: Page): Promise<void> {
  await press(page, "Settings");
  await page.getByRole("navigation").getByText("Export").click();
}

/** The originals and working files of the default library. */
function filesOf({ userData }: TestProgram): Record<string, string> {
  const root = join(userData, "profiles/default");
  const files = ["data/blobs", "workspace"]
    .flatMap((folder) => readdirSync(join(root, folder), { recursive: true, withFileTypes: true }))
    .filter((entry) => entry.isFile() && !entry.name.endsWith(".thumb.jpg"))
    .map((entry) => join(entry.parentPath, entry.name));
  return Object.fromEntries(
    files.map((file) => [relative(root, file), readFileSync(file, "base64")]),
  );
}

test("two libraries go into one file with a password, and come back on a computer whose own is damaged", async () => {
  await using sample = await openSample({ env });
  const { page, program } = sample;
  const file = join(program.home, "all.qzbackup");
  program.lend("zenity", `echo '${file}'`);
  await openExport(page);
  await press(page, "Check and prepare backup");
  await page.getByText("Tasks will not be cancelled").waitFor();

  await sample.harness.rpc("run/abort", { sessionId: sample.chats.waiting });
  await changeProfile(page, `create("Work")`);
  await page.evaluate(`kestrilon.setIdentity({ name: "Mira" })`);
  await changeProfile(page, `switch("default")`);
  await sample.show();
  await openExport(page);
  await press(page, "Check and prepare backup");
  await page.getByText(/Libraries: 2 · Records: \d\d .* Conversations: 3/).waitFor();
  await page.getByLabel("Backup password, at least").fill("correct horse");
  expect(await page.getByRole("button", { name: "Save backup file" }).isDisabled()).toBe(true);
  await page.getByLabel("Confirm backup password").fill("correct house");
  await page.getByText("The two passwords don’t match.").waitFor();
  await page.getByLabel("Confirm backup password").fill("correct horse");
  await press(page, "Save backup file");
  await page.getByText("Complete backup saved").waitFor();
  const records = (await sample.ask(sourceRoutes.list)).body.items;

  const other = new TestProgram(sample.vendor, { env });
  onTestFinished(() => other.remove());
  await other.start();
  await other.stop();
  for (const name of ["data/kestrilon.db", "harness/harness.db"]) {
    writeFileSync(join(other.userData, "profiles/default", name), "This is no database".repeat(99));
  }
  other.lend("zenity", `echo asked >> ~/dialogs; echo '${file}'`);
  const there = await other.start();
  await press(there, "New agent session");
  await openExport(there);
  const password = there.getByLabel("Backup password (leave blank");
  await password.fill("wrong horse");
  await press(there, "Choose and verify backup");
  await there.getByText("The password is incorrect").waitFor();
  await password.fill("correct horse");
  await press(there, "Verify again");
  await press(there, "Restore this backup");
  await there.getByText("Restore and replace local data?").waitFor();
  expect(await there.getByText("Keep the app open").count()).toBe(0);
  await Promise.all([there.waitForEvent("load"), press(there, "Restore")]);
  await there.getByRole("main").waitFor();
  expect(there.url()).not.toContain("agent=");

  await openExport(there);
  const settings = there.getByRole("region", { name: "Settings" });
  await settings.getByRole("button", { name: "Continue unfinished processing" }).click();
  await there
    .getByRole("dialog")
    .or(there.getByRole("alertdialog"))
    .last()
    .getByRole("button", { name: "Continue unfinished" })
    .click();
  await expect
    .poll(() => there.evaluate("kestrilon.backup.state()"), { timeout: 20_000 })
    .toEqual({ paused: false });
  expect(readFileSync(join(other.home, "dialogs"), "utf8")).toBe("asked\n");
  expect(filesOf(other)).toEqual(filesOf(program));
  expect((await there.evaluate<ProfileList>("kestrilon.profiles.list()")).profiles).toHaveLength(2);
  expect(await there.evaluate("kestrilon.getDesktopState()")).toMatchObject({
    identity: { name: "Mira" },
  });
  const restored = clientOf(await there.evaluate<ServerInfo>("kestrilon.getServerInfo()"));
  const idsOf = (items: typeof records) => items.map(({ sourceId }) => sourceId);
  expect(idsOf((await restored.ask(sourceRoutes.list)).body.items)).toEqual(idsOf(records));
});
