/*
 * Follows an update along its whole way, from a published release to the version that the next
 * start runs. The first two tests work a running program through its page; the others run the
 * start script in a child process and compare the lines it prints. Each test starts a feed of its
 * own, and the program, `openFeed` and the start script meet only through that feed's settings and
 * folder. A release has to be published before it can be checked for, downloaded before it is
 * installed, and installed before a start can pick it up.
 */
import { execFile } from "node:child_process";
import { cpSync, existsSync, mkdirSync, readdirSync, writeFileSync } from "node:fs";
import { homedir } from "node:os";
import { join } from "node:path";
import { promisify } from "node:util";
import { expect, test } from "vitest";
import { RESTART_CODE, openFeed } from "#updates";
import { backupDesk } from "../backup-desk.ts";
import { sampleProgram } from "../sample/program.ts";
import { userOf } from "../sample/user.ts";
import { startFeed, tinyProject, type StandInFeed } from "../stand-in-feed.ts";
import { silence } from "../stand-in-vendor.ts";

/** Runs the real start script in the feed's own folder, whose program is `program`; gives the lines that were said. */
async function npmStart(
  { ownFolder }: StandInFeed,
  version: string,
  program = "return 0",
  word = "--mine",
): Promise<string[]> {
  // The script is run by a relative path with the feed's folder as working folder, so it and the
  // modules it is tested with have to lie there.
  for (const path of ["scripts", "host/updates"])
    cpSync(path, join(ownFolder, path), { recursive: true });
  // This is the version of the own program, which the installed releases are measured against.
  writeFileSync(join(ownFolder, "package.json"), JSON.stringify({ version, type: "module" }));
  // `program` is pasted in behind the line that prints "own", so it must be statements, and what
  // it returns is the result of `runProgram`.
  writeFileSync(
    join(ownFolder, "scripts/program.mjs"),
    `import fs from "node:fs"; export function runProgram(args) { console.log("own", args[0]); ${program} }`,
  );
  // `execFile` rejects when the script ends with a code other than 0. The error carries the output
  // too, so the catch lets a failing start be compared by its lines like any other.
  const { stdout } = await promisify(execFile)(process.execPath, ["scripts/start.mjs", word], {
    cwd: ownFolder,
  }).catch((failure: { stdout: string }) => failure);
  return stdout.trim().split("\n");
}

/**
 * Brings a release to the point where only a start is lacking. What `check` finds is handed to
 * `download`, and `install` comes last because it works on what was downloaded. `whenStarted` is
 * code for the release to run.
 */
async function install(feed: StandInFeed, version: string, whenStarted?: string): Promise<void> {
  feed.publish({ version }, tinyProject(version, whenStarted));
  const releases = openFeed(feed.settings);
  await releases.download(await releases.check(), () => {});
  releases.install();
}

test("an update is offered, downloaded, and waits for a running chat; the next start is the new version", async () => {
  using feed = await startFeed();
  await using running = await sampleProgram({
    env: { STAND_IN_UPDATE_FEED: JSON.stringify(feed.settings) },
  });
  const page = await running.program.start();
  const button = (name: string) => page.getByRole("button", { name, exact: true });
  // Nothing is published yet, so this check fails, and the page has to offer another try.
  await page.evaluate(`kestrilon.checkForUpdate(false)`);
  await button("Settings").click();
  await button("Overview").click();
  await button("Check failed · Retry").waitFor();

  // The archive is kept, since the test takes it out of the feed and serves it again later.
  const archive = feed.publish({
    version: "99.0.0",
    releaseDate: "2031-05-04T08:00:00Z",
    releaseNotes: "Faster.",
  });
  await button("Check failed · Retry").click();
  // The time is cut down to the day, and the notes stand on a line of their own at the end.
  expect(await button("Update to 99.0.0").getAttribute("title")).toMatch(
    /Released 2031-05-04\nFaster\.$/,
  );
  await page.locator("[data-update-dot]").waitFor({ state: "attached" });

  // The release stays on offer while its archive is gone, so the check holds good and only the
  // download fails.
  feed.files.delete("release.zip");
  await button("Update to 99.0.0").click();
  await button("Download failed · Retry").waitFor();

  // The model never finishes its answer, which keeps the run going while the download ends.
  running.vendor.otherwise = silence;
  const { harness } = await userOf(page);
  const { sessionId } = await harness.rpc("session/create", { provider: "kestrilon" });
  await harness.rpc("run/start", { sessionId, prompt: "Think for long." });
  // The feed serves a promise here. The download stands at 0% until it is resolved, or the label
  // could be gone before the test looks.
  const held = Promise.withResolvers<Uint8Array>();
  feed.files.set("release.zip", held.promise);
  await button("Download failed · Retry").click();
  await button("Downloading 0%").waitFor();
  held.resolve(archive);
  await button("Restart to update").waitFor();
  // Downloaded is not installed: a start at this point still runs the own program.
  expect(await npmStart(feed, "1.0.0")).toEqual(["own --mine"]);

  // Asked for before the click, because the click is what ends the program.
  const ended = running.program.ended();
  await button("Restart to update")
    .click()
    .catch(() => {}); // The window may be gone before the click is confirmed.
  expect(await ended).toEqual([RESTART_CODE]);
  // The same start as above now prints 99.0.0, which is newer than 1.0.0.
  expect(await npmStart(feed, "1.0.0")).toEqual(["99.0.0 --mine"]);
});

test("a downloaded release waits for a backup that is being saved, and for unsent text", async () => {
  using feed = await startFeed();
  await using running = await sampleProgram({
    env: { STAND_IN_UPDATE_FEED: JSON.stringify(feed.settings), STAND_IN_PLATFORM: "linux" },
  });
  const { program } = running;
  const file = join(program.home, "all.qzbackup");
  const choice = join(program.home, "choice");
  // The dialog stands until the test chooses.
  program.lend("zenity", "mkfifo ~/choice; cat ~/choice");
  const page = await program.start();
  // The page's promise is awaited by `evaluate`, so whoever awaits `update` goes on only when the
  // download is over.
  const update = (version: string) => {
    feed.publish({ version });
    return page.evaluate("kestrilon.checkForUpdate(true).then(() => kestrilon.downloadUpdate())");
  };

  // Not awaited: the save can't end before the dialog has its answer, and the release has to
  // arrive in between.
  const saving = page.evaluate(
    "kestrilon.backup.prepare().then(() => kestrilon.backup.save({ encrypted: false }))",
  );
  // The pipe shows that the dialog is open. Writing sooner would make a plain file of that name,
  // and `mkfifo` would fail.
  await expect.poll(() => existsSync(choice)).toBe(true);
  await update("98.0.0");
  // `cat` ends once the path has gone through the pipe, and the dialog with it.
  writeFileSync(choice, file);
  // Had the release restarted the program, the save could not have ended well.
  expect(await saving).toMatchObject({ ok: true, value: { path: file } });
  using desk = backupDesk();
  // The file is also opened as a backup, so a half-written one would not pass.
  await desk.backups.preview(file);

  await page.getByRole("button", { name: "New agent session", exact: true }).click();
  const field = page.getByRole("textbox");
  await field.fill("Not sent yet");
  // The page has to outlive this download: the next line still needs the field.
  await update("99.0.0");
  await field.fill("");
  const ended = program.ended();
  await page.evaluate("kestrilon.installUpdate()").catch(() => {}); // The window goes with it.
  expect(await ended).toEqual([RESTART_CODE]);
});

// The expected path is a function because the feed's folder is known only once the feed has
// started. A relative path is taken from that folder, and `~` from the user's home.
test.each([
  ["--user-data-dir=here/mine", (own: string) => join(own, "here/mine")],
  ["--user-data-dir=~/mine", () => join(homedir(), "mine")],
])("a release gets %s as a whole path, since it works in another folder", async (word, whole) => {
  using feed = await startFeed();
  await install(feed, "2.0.0");
  expect(await npmStart(feed, "1.0.0", undefined, word)).toEqual([
    `2.0.0 --user-data-dir=${whole(feed.ownFolder)}`,
  ]);
});

test("the start script runs the newest version that works, and comes back after an install", async () => {
  using feed = await startFeed();
  await install(feed, "2.0.0");
  // At equal versions the own program goes first.
  expect(await npmStart(feed, "2.0.0")).toEqual(["own --mine"]);
  // The own program lowers its version to 1.0.0 and asks for a restart. The script then looks
  // again, finds that 2.0.0 is newer, and runs it within the same start.
  const becomeOlder = `fs.writeFileSync("package.json", '{"version":"1.0.0"}'); return ${RESTART_CODE}`;
  expect(await npmStart(feed, "2.0.0", becomeOlder)).toEqual(["own --mine", "2.0.0 --mine"]);

  // One that crashes at its first start gives way, for good.
  await install(feed, "3.0.0", "process.exit(1)");
  // The first start falls back from 3.0.0 to 2.0.0 by itself; the second no longer tries 3.0.0.
  expect(await npmStart(feed, "1.0.0")).toEqual(["3.0.0 --mine", "2.0.0 --mine"]);
  expect(await npmStart(feed, "1.0.0")).toEqual(["2.0.0 --mine"]);

  // One whose window has stood stays, whatever ends it. Unfinished and older folders go.
  const { releasesFolder } = feed.settings;
  mkdirSync(join(releasesFolder, "unfinished"));
  await install(feed, "4.0.0");
  // The release steps up from its program's folder and leaves `dist/has-started` there. With that
  // mark, exit code 1 no longer counts as a failed first start, so no second line follows.
  const stand = `const fs = await import("node:fs"); process.chdir(import.meta.dirname + "/.."); fs.mkdirSync("dist"); fs.writeFileSync("dist/has-started", "")`;
  await install(feed, "5.0.0", `${stand}; process.exit(1)`);
  expect(await npmStart(feed, "1.0.0")).toEqual(["5.0.0 --mine"]);
  // Opening the feed clears the folder, but nothing here says when it is done, hence the poll.
  // `installed.json` is left out of the count because it is no release.
  openFeed(feed.settings);
  await expect
    .poll(() => readdirSync(releasesFolder).filter((name) => name !== "installed.json"))
    .toHaveLength(2);
});
