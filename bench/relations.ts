// The relations map in a real browser.
// Run: npm run bench -- relations [entities]
import { setTimeout as wait } from "node:timers/promises";
import { EntityKind } from "#vocabulary";
import { sampleProgram } from "#test/sample/program";
import { addEntity, fillLibrary } from "#test/samples/stages";
import { watchPage } from "./helpers/page-work.ts";
import { dragRight } from "./helpers/stage-moves.ts";

const count = Number(process.argv[2] ?? 5000);

await using running = await sampleProgram();
// The library is filled before the program starts, so the page finds all entities there from the
// beginning.
fillLibrary(running.program.userData, (store) => {
  // The remainders spread the entities evenly: number 450 gets the kind at index 2, 14 mentions
  // and an age of 50 days.
  for (let index = 0; index < count; index++)
    addEntity(store, {
      name: `Name ${index}`,
      kind: EntityKind[index % 4]!,
      mentions: 1 + (index % 23),
      daysAgo: index % 400,
    });
});
const page = await running.program.start();
await wait(2000);

/**
 * Not awaited here, because the observer must be watching before the tab is clicked. It takes the
 * newest answer for the map and, once an entity is in the page, waits for a frame and a timer
 * after it, so that drawing counts too.
 */
const standing = page.evaluate<number>(`new Promise((done) => {
  const observer = new MutationObserver(() => {
    if (!document.querySelector("[data-entity]")) return;
    observer.disconnect();
    const answer = performance.getEntriesByType("resource").findLast(({ name }) => name.includes("view=relations"));
    requestAnimationFrame(() => setTimeout(() => done(performance.now() - answer.responseEnd)));
  });
  observer.observe(document.body, { childList: true, subtree: true });
})`);
const watched = await watchPage(page);
await watched("Opening", async () => {
  await page.getByRole("tab", { name: "Relations" }).click();
  await standing;
});
// The promise has settled by now, so awaiting it again only reads its number.
console.log(`The map stands ${(await standing).toFixed(0)} ms after the answer (at most 200)`);

await watched("At rest", () => wait(1000));
await watched("Zooming", async () => {
  await page.mouse.move(700, 400);
  // Fifty small steps one way and fifty back, so the wheel's movements add up to zero.
  for (let step = 0; step < 100; step++) await page.mouse.wheel(0, step < 50 ? -2 : 2);
});
await watched("A drag", () => dragRight(page, 90));
