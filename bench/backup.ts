// A backup and its verification beside restic, and what becomes of a file with changed bytes.
// Run: npm run bench -- backup [chunks] [megabytes of originals] [small files]
// With a number of small files, it measures only a working folder that is full of them.
import { execFile, spawnSync } from "node:child_process";
import { randomBytes, randomInt } from "node:crypto";
import { mkdirSync, readFileSync, statSync, writeFileSync } from "node:fs";
import { writeFile } from "node:fs/promises";
import { join } from "node:path";
import { promisify } from "node:util";
import { backupCodeOf } from "#backup";
import { createSqliteStore, openDb } from "#store";
import { backupDesk } from "#test/backup-desk";
import { flushTree } from "../host/backup/files.ts";
import { generateLibrary } from "./helpers/generate-library.ts";
import { watched } from "./helpers/watched.ts";

/**
 * Measures how long a backup takes to prepare, save, verify and restore, how much memory that
 * needs, and what a damaged file leads to. The third argument picks the run: a positive number
 * leads to the folder of small files alone, otherwise memory, timings and changed bytes follow in
 * turn. Each measurement has a desk of its own, held with `using` and disposed when the function
 * ends. The backup calls build on each other: `prepare` precedes `save`, `preview` reads the saved
 * file, and `apply` takes the token that `preview` returned.
 */
const PASSWORD = "correct horse";
const nothing = async () => {};

/** Each of the first records gets an original of one megabyte. */
function fill(data: string, chunks: number, originals: number): void {
  mkdirSync(join(data, "blobs"), { recursive: true });
  const path = join(data, "kestrilon.db");
  const db = openDb(path);
  const store = createSqliteStore("local", path, db);
  // `slice` gives fewer originals when the library has fewer sources than asked for.
  for (const sourceId of generateLibrary(store, chunks).sourceIds.slice(0, originals)) {
    const uri = `${sourceId}.pdf`;
    // Random bytes hardly compress and do not repeat, so neither program can shrink the originals.
    writeFileSync(join(data, "blobs", uri), randomBytes(2 ** 20));
    db.prepare("UPDATE sources SET uri = ? WHERE source_id = ?").run(uri, sourceId);
  }
  store.close();
}

async function measure(): Promise<void> {
  using desk = backupDesk({
    exclusive: (task) =>
      watched("  the library is closed", () => task({ open: nothing, close: nothing })),
  });
  const { backups, file, outside, userData } = desk;
  // `??` replaces only a missing argument, so an explicit 0 counts: `backup 1000 0` makes a
  // library without originals.
  fill(desk.data, Number(process.argv[2] ?? 100_000), Number(process.argv[3] ?? 300));
  // This replaces the whole environment of restic, so settings from the caller's shell do not
  // reach it. PATH has to be passed on for the program to be found.
  const env = {
    PATH: process.env["PATH"],
    RESTIC_PASSWORD: PASSWORD,
    RESTIC_REPOSITORY: join(outside, "restic"),
  };
  const restic = (...words: string[]) =>
    promisify(execFile)("restic", ["--no-cache", ...words], { env });
  // When restic cannot be started, `status` is null instead of an exception, and the yardstick is
  // skipped.
  if (spawnSync("restic", ["version"]).status === 0) {
    await restic("init");
    await watched("yardstick, restic backup", () => restic("backup", userData));
    await watched("yardstick, restic restore and check", async () => {
      await restic("restore", "latest", "--target", join(outside, "restored"));
      // With `--read-data` restic reads the stored data back instead of checking only the
      // structure of its repository.
      await restic("check", "--read-data");
    });
  }
  const { bytes } = await watched("prepare", () => backups.prepare());
  await watched("save", () => backups.save(file, PASSWORD, false));
  await watched("verify", () => backups.preview(file, PASSWORD));
  console.log(`content ${megabytes(bytes)}, file ${megabytes(statSync(file).size)}`);
}

const megabytes = (bytes: number) => `${Math.round(bytes / 2 ** 20)} MB`;

/** The most memory that saving and restoring one working file takes, which must not depend on its size. */
async function memoryFor(size: number): Promise<void> {
  using desk = backupDesk();
  const { backups, file, workspace } = desk;
  mkdirSync(workspace, { recursive: true });
  // Each byte becomes two hex digits, so 2^19 bytes give 2^20 characters, one megabyte.
  const piece = randomBytes(2 ** 19).toString("hex");
  // The array holds the same string `size` times by reference and is written piece by piece, so
  // that making a file of 1000 MB does not itself raise the memory that is measured next.
  await writeFile(join(workspace, "large.txt"), Array(size).fill(piece));
  let most = 0;
  const timer = setInterval(() => (most = Math.max(most, process.memoryUsage.rss())), 10);
  await backups.prepare();
  await backups.save(file, PASSWORD, false);
  await backups.apply((await backups.preview(file, PASSWORD)).token);
  clearInterval(timer);
  console.log(`a file of ${size} MB, saved and restored: at most ${megabytes(most)} of memory`);
}

/** Without a password only the checksums notice; a byte that nobody reads may change. */
async function changeBytes(times: number): Promise<void> {
  using desk = backupDesk();
  const { backups, file } = desk;
  fill(desk.data, 100, 0);
  // The summary of the intact content, as text, is what each later preview is compared with.
  const summary = JSON.stringify(await backups.prepare());
  await backups.save(file, undefined, false);
  const saved = readFileSync(file);
  const outcomes: Record<string, number> = {};
  for (let time = 0; time < times; time++) {
    // Even rounds hit the first 600 bytes and odd rounds any place in the file. The file must have
    // at least 600 bytes, since `with` throws for an index past the end.
    const at = randomInt(time % 2 ? saved.length : 600);
    // XOR with 1 to 255 always alters the byte, where 0 would leave it as it was. `with` returns a
    // copy, so changes do not add up over the rounds.
    writeFileSync(file, saved.with(at, saved[at]! ^ randomInt(1, 256)));
    // A preview that succeeds is judged by its summary; one that rejects is counted under the code
    // from `backupCodeOf`.
    const outcome = await backups
      .preview(file)
      .then(
        (preview) =>
          JSON.stringify(preview.summary) === summary ? "the same content" : "OTHER CONTENT",
        backupCodeOf,
      );
    outcomes[outcome] = (outcomes[outcome] ?? 0) + 1;
  }
  console.log("files with one changed byte:", outcomes);
}

/** A working folder such as a project with its packages; each file has some two kilobytes. */
async function manySmallFiles(count: number): Promise<void> {
  using desk = backupDesk({
    exclusive: (task) =>
      watched("  the library is closed", () => task({ open: nothing, close: nothing })),
  });
  const { backups, file, outside, workspace } = desk;
  // Rounds up to whole folders of ten: a count of 25 makes 3 folders and 30 files.
  const folders = Math.ceil(count / 10);
  for (let folder = 0; folder < folders; folder++) {
    // The remainder spreads the folders over at most 500 parents: folder 1234 lands in `234/1234`.
    const path = join(workspace, "chat/node_modules", `${folder % 500}`, `${folder}`);
    mkdirSync(path, { recursive: true });
    for (let each = 0; each < 10; each++) {
      writeFileSync(join(path, `${each}.js`), randomBytes(1024).toString("hex"));
    }
  }
  const copy = join(outside, "copy");
  await watched("yardstick, cp -r", () => promisify(execFile)("cp", ["-r", workspace, copy]));
  // Works on the copy that `cp` has just made, so it has to come after it.
  await watched("yardstick, flushing as many files", () => flushTree(copy));
  await watched("prepare", () => backups.prepare());
  await watched("save", () => backups.save(file, undefined, false));
  const { token } = await watched("verify", () => backups.preview(file));
  await watched("restore", () => backups.apply(token));
}

const smallFiles = Number(process.argv[4] ?? 0);
if (smallFiles > 0) await manySmallFiles(smallFiles);
else {
  // One size is four times the other, so memory that grew with the file would show between the two
  // printed lines.
  for (const size of [250, 1000]) await memoryFor(size);
  await measure();
  await changeBytes(40);
}
