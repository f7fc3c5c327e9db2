// The timeline in a real browser, on memories of twenty years.
// Run: npm run bench -- timeline [memories]
import { setTimeout as wait } from "node:timers/promises";
import { routes } from "#api";
import { sampleProgram } from "#test/sample/program";
import { userOf } from "#test/sample/user";
import { addLifeEvent, fillLibrary } from "#test/samples/stages";
import { dragRight, framesInASecond } from "./helpers/stage-moves.ts";
import { watchPage } from "./helpers/page-work.ts";
import { SeededRandom } from "./helpers/random.ts";
import { Words } from "./helpers/words.ts";

/**
 * A first argument replaces the 50,000 memories, as a smaller number does for a quick trial.
 */
const count = Number(process.argv[2] ?? 50_000);
/**
 * The dates and the words below draw from this one generator, so the order of the draws decides
 * what each memory gets. Another draw in between would change the library that is measured.
 */
const random = new SeededRandom(1);
const words = new Words(random);

await using running = await sampleProgram();
// The library is filled before the program starts, and in one transaction, which spares a commit
// for each memory.
fillLibrary(running.program.userData, (store) =>
  store.transaction(() => {
    for (let index = 0; index < count; index++) {
      // The draw is a share of 7,300 days: 0.5 puts a memory 3,650 days back. Leap days are not
      // counted.
      const occurredAt = new Date(Date.now() - random.next() * 20 * 365 * 86_400_000).toISOString();
      addLifeEvent(
        store,
        { title: words.text(4), body: words.text(20), occurredAt },
        index % 3 === 0,
      );
    }
  }),
);
const page = await running.program.start();
const { ask } = await userOf(page);
const button = (name: string) => page.getByRole("button", { name, exact: true });
const since = (start: number) => `${(performance.now() - start).toFixed(0)} ms`;
await wait(2000);

for (const zoom of ["Year", "Month", "Week", "Day"]) {
  // The wait has to be set up before the click, since an answer that came in between would be
  // missed and the wait would run into its timeout.
  const answer = page.waitForResponse(`**/buckets?zoom=${zoom.toLowerCase()}&per=1&*`);
  const start = performance.now();
  // The timeline isn't open yet in the first round, so opening its tab stands for the press of
  // "Year".
  await (zoom === "Year" ? page.getByRole("tab", { name: "Memory" }) : button(zoom)).click();
  const request = (await answer).request();
  const { responseBodySize } = await request.sizes();
  // Playwright counts `responseStart` from the start of the request, so this is the time until the
  // first byte, without the transfer of the rest.
  const ofHost = request.timing().responseStart.toFixed(0);
  // An answer that has arrived isn't drawn yet. The clock runs on until a canvas shows without the
  // class `opacity-30`.
  await page.locator("canvas[data-selected]:not(.opacity-30)").waitFor();
  const megabytes = (responseBodySize / 2 ** 20).toFixed(1);
  console.log(
    `${zoom}: its points stand after ${since(start)} (at most 1000); the host took ${ofHost} ms for ${megabytes} MB`,
  );
  await wait(1000);
}
/**
 * The sum over all years, printed beside `count`, shows whether the buckets hold every memory.
 */
const { buckets } = (await ask(routes.timeline.buckets, { query: { zoom: "year", per: 1 } })).body;
console.log(
  `The years count ${buckets.reduce((sum, bucket) => sum + bucket.count, 0)} of ${count} memories`,
);

/**
 * A property on the document itself covers the browser's own `hidden`. It must be configurable, or
 * the second call could not redefine it, and the page learns of the change only through the event.
 */
const setHidden = (isHidden: boolean) =>
  page.evaluate(`Object.defineProperty(document, "hidden", { value: ${isHidden}, configurable: true });
    document.dispatchEvent(new Event("visibilitychange"))`);
const inSight = await framesInASecond(page);
await setHidden(true);
const hidden = await framesInASecond(page);
await setHidden(false);
await button("Settings").click();
await wait(2000);
const covered = await framesInASecond(page);
console.log(
  `Frames asked for in a second: ${inSight} in sight, ${hidden} hidden (0), ${covered} covered (0)`,
);
// The new document no longer has the `hidden` property that was set by hand above.
await page.reload();

const watched = await watchPage(page);
await watched("At rest", () => wait(1000));
for (const zoom of ["Year", "Day"]) {
  await button(zoom).click();
  await wait(1000);
  await watched(`${zoom}: a drag`, () => dragRight(page, 200));
  const released = performance.now();
  // This small request is sent right after the drag, so its time shows how long the host is still
  // busy with what the drag asked for.
  await ask(routes.timeline.intervals, { query: { limit: 1 } });
  console.log(`${zoom}: the host has caught up ${since(released)} after the drag`);
}
