// How many requests the window makes while one job reads all the records of its list and of a card, and
// at rest; and how soon it lists a record that arrived elsewhere.
// Run: npm run bench -- window-requests [records]
import { setTimeout as wait } from "node:timers/promises";
import { routes } from "#api";
import { readingModel } from "#test/reading-model";
import { userOf } from "#test/sample/user";
import { StandInVendor } from "#test/stand-in-vendor";
import { TestProgram } from "#test/start";

const records = Number(process.argv[2] ?? 2000);
const COUNTED_SECONDS = 20;

await using vendor = await StandInVendor.start();
let answerMs = 300;
vendor.otherwise = (request) => wait(answerMs).then(() => readingModel(request));
const program = new TestProgram(vendor);
const page = await program.start();
const user = await userOf(page);
const { ask, harness } = user;

async function upload(names: string[]) {
  const body = new FormData();
  // All files go into one upload, and its commit returns a single job for them.
  for (const name of names) body.append("files", new File([`${name} is a note.`], `${name}.md`));
  const { uploadId } = (await ask(routes.ingest.upload, { body })).body;
  return (await ask(routes.ingest.commit, { params: { uploadId }, body: {} })).body;
}

async function countRequests(what: string): Promise<void> {
  const paths: string[] = [];
  // A path segment with a digit in it becomes ":id", so that requests for different records count
  // as one path: "/api/sources/a1/body" turns into "/api/sources/:id/body". A segment such as "v1"
  // is replaced as well.
  const note = (request: { url(): string }) =>
    paths.push(new URL(request.url()).pathname.replace(/\/[^/]*\d[^/]*/g, "/:id"));
  page.on("request", note);
  await wait(COUNTED_SECONDS * 1000);
  page.off("request", note);
  // The same function serves the total and each group, since it needs only a length: 150 requests
  // in 20 seconds give 7.50.
  const rate = ({ length }: string[]) => (length / COUNTED_SECONDS).toFixed(2);
  console.log(`${what}: ${rate(paths)} requests a second`);
  for (const [path, same] of Map.groupBy(paths, (path) => path))
    console.log(`  ${rate(same)} ${path}`);
}

const job = await upload(Array.from({ length: records }, (_, index) => `Note${index}`));
const { sessionId } = await harness.rpc("session/create", { provider: "kestrilon" });
// The accepted sources are handed to a chat, whose card then shows them beside the list.
await harness.rpc("session/ingest", {
  sessionId,
  origin: "upload",
  title: "Notes",
  jobId: job.jobId,
  sources: job.accepted,
});
await page.evaluate(`location.hash = "/workspace?side=record&agent=${sessionId}"`);
/** The list draws only the rows in sight; its height tells how many it has. */
const listed = () =>
  page.evaluate<number>(`{
    const list = document.querySelector("aside ul");
    list?.firstChild ? Math.round(list.offsetHeight / list.firstChild.offsetHeight) : 0;
  }`);
// The list loads more rows when it is scrolled to its end. The counting waits until all records
// are listed, as otherwise it would measure a shorter list.
while ((await listed()) < records) {
  await page.evaluate(
    `for (const box of document.querySelectorAll("aside div")) box.scrollTop = 1e9`,
  );
  await wait(200);
}
await countRequests(`${records} listed records being read (the aim: below 10)`);
console.log(`their card draws ${await page.locator("main section li").count()} rows`);

// The notes that are still unread are now answered without delay, so the job ends soon.
answerMs = 0;
await user.jobEnd(job);
// Ten seconds let the requests that follow the job's end die down before the count at rest.
await wait(10_000);
await countRequests("at rest");

const start = performance.now();
await upload(["Latecomer"]);
// The list already holds `records` rows, so one more means that the new record is there. It is
// looked for every 200 ms, which is fine enough for a result in whole seconds.
while ((await listed()) <= records) await wait(200);
console.log(
  `a record from elsewhere is listed after ${((performance.now() - start) / 1000).toFixed(0)} s (the overview is asked every 20)`,
);
// The program goes first; the vendor it talks to is closed after it, when the module ends, through
// `await using`.
await program.remove();
