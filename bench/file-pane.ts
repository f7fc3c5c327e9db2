// How the file pane copes with large files, in the real program.
// Run: npm run bench -- file-pane [MB of the log]
import { appendFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { routes } from "#api";
import { userOf } from "#test/sample/user";
import { sampleXlsx } from "#test/samples/files";
import { StandInVendor } from "#test/stand-in-vendor";
import { TestProgram } from "#test/start";
import { watchPage } from "./helpers/page-work.ts";

/**
 * Opens large files of several kinds in the file pane and measures the work of the page meanwhile.
 * The files are written into the working folder of a fresh session, except for one long text that
 * is uploaded as a record to test a citation. Opening means setting the hash of the address and
 * then polling the page, frame by frame, until the expected element stands there.
 */
const logMegabytes = Number(process.argv[2] ?? 1000);
const MB = 2 ** 20;
/**
 * Rounds down to whole repetitions, so the result never exceeds `size`: 10 characters of a text of
 * 4 give 8.
 */
const repeatedTo = (size: number, text: string) => text.repeat(Math.floor(size / text.length));

const cell = (place: string) => `<c r="${place}"><v>1</v></c>`;

const vendor = await StandInVendor.start();
// Without a model a record is stored and not read.
const program = new TestProgram(vendor, { hasModel: false });
try {
  const page = await program.start();
  const user = await userOf(page);
  const { sessionId } = await user.harness.rpc("session/create", { provider: "kestrilon" });
  const { cwd } = (await user.harness.rpc("session/get", { sessionId })).snapshot.header;
  const measure = await watchPage(page);
  const show = (address: Record<string, string>) =>
    page.evaluate(`location.hash = "#/workspace?${new URLSearchParams(address).toString()}"`);
  // The condition is source text that the page itself evaluates once per frame; a condition that
  // never holds keeps the promise pending.
  const untilTrue = (condition: string) =>
    page.evaluate(`(async () => {
      while (!(${condition})) await new Promise(requestAnimationFrame);
    })()`);
  /** Waits by a plain selector, since looking for a text would be work of the page. */
  const until = (selector: string) => untilTrue(`document.querySelector('${selector}')`);
  // The selected tab is awaited before the content, because a selector such as `[data-offset]`
  // could otherwise match the panel of the file opened before.
  const open = async (name: string, selector: string) => {
    await show({ file: `out:${sessionId}:${name}` });
    await until(`[role=tab][aria-selected=true][title="${name}"]`);
    await until(`[role=tabpanel] ${selector}`);
  };
  const write = (name: string, bytes: string | Uint8Array) => writeFileSync(join(cwd, name), bytes);
  write("first.md", "# First");
  // A small file goes first, so that the measurements below start with a pane that has already
  // shown something.
  await open("first.md", "h1");

  const paragraph = `${"The kiln cools for a day before anybody opens it. ".repeat(20)}\n\n`;
  const body = new FormData();
  body.append(
    "files",
    new File([repeatedTo(10 * MB - 100, paragraph), "The last words."], "long.txt"),
  );
  const { uploadId } = (await user.ask(routes.ingest.upload, { body })).body;
  const job = (await user.ask(routes.ingest.commit, { params: { uploadId } })).body;
  // The import runs as a job, and the chunks asked for below come from its result.
  await user.jobEnd(job);
  const params = { sourceId: job.accepted[0]!.sourceId };
  const { bodyTotal } = (await user.ask(routes.sources.detail, { params })).body;
  // Counted from zero the last chunk is at `bodyTotal - 1`, so it is the first one after
  // `bodyTotal - 2`.
  const query = { after: bodyTotal - 2 };
  const { chunkId, content } = (await user.ask(routes.sources.body, { params, query })).body
    .items[0]!;
  await measure(
    `a citation in the last of ${bodyTotal} chunks (2,000 ms, 100 ms at once)`,
    async () => {
      // "The last words." has 15 characters: in a chunk of 500 the citation runs from 485 to 500.
      const fileHit = `${chunkId}@${content.length - 15}-${content.length}`;
      await show({ file: `source:${params.sourceId}`, fileHit });
      // As long as there is no highlight the comparison is with undefined, which is false, so the
      // wait goes on until the marked text ends above the lower edge of the window.
      await untilTrue(
        `[...(CSS.highlights.get("qz-evidence") ?? [])][0]?.getBoundingClientRect().bottom < innerHeight`,
      );
    },
  );

  const lines = repeatedTo(MB, "2026-03-01 08:00:00 INFO the kiln has reached 1,240 degrees\n");
  // Appending about a megabyte at a time keeps the whole log out of memory.
  for (let size = 0; size < logMegabytes; size++) appendFileSync(join(cwd, "kiln.log"), lines);
  await measure(`a log of ${logMegabytes} MB (1,000 ms)`, () => open("kiln.log", "[data-offset]"));

  const item = `{"id":1234567890123456100,"name":"cup","sizes":[1,2,3]},`;
  // Each item ends with a comma, so the closing 0 is needed to make the array valid JSON.
  write("cups.json", `[${repeatedTo(4 * MB, item)}0]`);
  await measure("4 MB of JSON (1,000 ms)", () => open("cups.json", "[data-offset]"));

  const section =
    "## Firing\n\nIt **cools** for a day.\n\n- one\n- two\n\n| a | b |\n| - | - |\n| 1 | 2 |\n\n";
  const notes = repeatedTo(3 * MB, section + paragraph.slice(-300));
  // Adding its position to each "day" makes the sections differ: the first, at 30, becomes
  // "day30".
  write(
    "notes.md",
    notes.replaceAll("day", (word, place) => word + place),
  );
  await measure("3 MB of Markdown, first screen (1,000 ms)", () => open("notes.md", "h2"));
  const more = "[role=tabpanel] .font-sans > button";
  await until(more);
  await measure("its next 200,000 characters (200 ms at once)", async () => {
    await page.evaluate(`document.querySelector('${more}').click()`);
    // The old button has to vanish first, or the next wait would be satisfied by it at once.
    await untilTrue(`!document.querySelector('${more}')`);
    await until(more);
  });

  const rows = Array.from({ length: 100_000 }, (_, row) => `${row},cup,celadon,12,London`);
  write("rows.csv", rows.join("\n"));
  // Row 1 is written separately below, so these start at A2 and end at A2001.
  const few = Array.from({ length: 2000 }, (_, row) => `<row>${cell(`A${row + 2}`)}</row>`);
  // XFD is the last column that Excel allows, the 16,384th, so two cells stretch the sheet to its
  // full width.
  write(
    "wide.xlsx",
    sampleXlsx({ Wide: `<row>${cell("A1")}${cell("XFD1")}</row>${few.join("")}` }),
  );
  for (const name of ["rows.csv", "wide.xlsx"]) {
    await measure(`opening ${name}`, () => open(name, "[role=cell]"));
    // Wheel events go to whatever lies under the pointer, so it must rest on the table before the
    // scrolling.
    await page.getByRole("tabpanel").hover();
    await measure(`scrolling ${name} (no frame above 50 ms)`, async () => {
      for (let turn = 0; turn < 100; turn++) await page.mouse.wheel(300, 500);
    });
  }
} finally {
  await program.remove();
  await vendor.close();
}
