/*
 * Tests the Relations view in a real page: first the map with two hundred made-up entities, then
 * the paths that lead out of one entity's profile in the sample library. Positions are measured as
 * boxes on the screen, and movements are checked against a box taken before the first one. The
 * steps of the first test build on each other, since zoom, selection and filter stay in force
 * until a later step undoes them.
 */
import type { Locator, Page } from "playwright-core";
import { beforeAll, expect, test } from "vitest";
import { EntityKind } from "#vocabulary";
import { sampleLibrary } from "../sample/library.ts";
import { openSample } from "../sample/index.ts";
import { sampleProgram } from "../sample/program.ts";
import { addEntity, fillLibrary } from "../samples/stages.ts";

// Making the sample takes long, and is no part of a test's own time.
beforeAll(sampleLibrary);

/**
 * Locators look the element up anew at each use, so one set made at the start serves through all
 * redrawing of the page.
 */
function relationsOf(page: Page) {
  const map = page.getByRole("img", { name: "Relationship activity map" });
  return {
    map,
    ranking: page.getByRole("region", { name: "Most mentioned" }),
    circle: (id: string) => map.locator(`[data-entity="${id}"] circle`).last(),
    card: (name: string) => page.getByRole("region", { name, exact: true }),
    button: (name: string | RegExp) => page.getByRole("button", { name, exact: true }),
  };
}

/**
 * An element that isn't visible has no box, and the `!` would let null through; wait for the
 * element first.
 */
const boxOf = async (element: Locator) => (await element.boundingBox())!;
type Box = Awaited<ReturnType<typeof boxOf>>;

/**
 * The comparisons are strict, so boxes that merely touch don't overlap: with a from 0 to 10 and b
 * from 10 to 20, `b.x < a.x + a.width` is 10 < 10, which is false.
 */
const overlap = (a: Box, b: Box) =>
  a.x < b.x + b.width && b.x < a.x + a.width && a.y < b.y + b.height && b.y < a.y + a.height;

/**
 * Rounded to whole pixels, so two measurements of a point at rest may differ slightly; comparisons
 * need some tolerance.
 */
async function centreOf(element: Locator): Promise<[number, number]> {
  const { x, y, width, height } = await boxOf(element);
  return [Math.round(x + width / 2), Math.round(y + height / 2)];
}

test("two hundred entities lie on a map that can be moved, zoomed and filtered", async () => {
  await using running = await sampleProgram();
  const [ann, last] = fillLibrary(running.program.userData, (store) => {
    // These 198 and the two below make 200. Mentions run from 2 to 8, so Ann Lee with 30 must rank
    // first and Rarely with 1 must rank last.
    for (let index = 0; index < 198; index++)
      addEntity(store, {
        name: `Name ${index}`,
        kind: EntityKind[index % 4]!,
        mentions: 2 + (index % 7),
        daysAgo: 2 * index,
      });
    return [
      addEntity(store, { name: "Ann Lee", kind: "person", mentions: 30, daysAgo: 0 }),
      addEntity(store, { name: "Rarely", kind: "org", mentions: 1, daysAgo: 500 }),
    ];
  });
  const page = await running.program.start();
  const { map, ranking, circle, card, button } = relationsOf(page);
  await page.getByRole("tab", { name: "Relations" }).click();

  const monthRing = map.locator("g > circle").nth(2);
  await circle(ann).waitFor();
  expect(await ranking.getByRole("button").first().textContent()).toBe("Ann LeePerson30 mentions");
  // Kept as the measure for the zoom, the reset and the drag below, so it has to be taken before
  // the map is touched.
  const innermost = await boxOf(monthRing);
  const [x, y] = await centreOf(circle(ann));
  const [selfX, selfY] = await centreOf(monthRing);
  // Ann was mentioned today, so her distance from the centre must be less than the ring's radius,
  // which is half its width.
  expect(Math.hypot(x - selfX, y - selfY)).toBeLessThan(innermost.width / 2);
  expect(await map.locator("[data-entity]").count()).toBe(64);
  const labels = await Promise.all((await map.locator("[data-entity] text").all()).map(boxOf));
  expect(labels.length).toBeGreaterThan(5);
  // Each label is compared with all others; `other !== one` goes by identity, as a box would
  // otherwise overlap itself.
  expect(
    labels.filter((one) => labels.some((other) => other !== one && overlap(one, other))),
  ).toEqual([]);

  // The wheel turns with the pointer on Ann, and the zoom must keep that point in place: the ring
  // grows while her circle stays within 2 pixels.
  await page.mouse.move(x, y);
  await page.mouse.wheel(0, -120);
  await expect.poll(async () => (await boxOf(monthRing)).width).toBeGreaterThan(innermost.width);
  const [zoomedX, zoomedY] = await centreOf(circle(ann));
  expect(Math.hypot(zoomedX - x, zoomedY - y)).toBeLessThan(2);
  await button("Refresh").click();
  await expect.poll(() => boxOf(monthRing)).toEqual(innermost);

  await button("All entities").click();
  // Rarely stands at the end of the ranking, so the list is unfolded until there is no more to
  // show.
  while (await button("Show more").isVisible()) await button("Show more").click();
  await ranking.getByText("Rarely").click();
  await card("Rarely").waitFor();
  await circle(last).waitFor();
  expect(await map.locator(`[data-entity="${ann}"]`).getAttribute("opacity")).toBe("0.45");

  // A drag of 40 pixels from the map's corner must move the ring by more than 30 and keep the card
  // open. A plain click on the same spot closes it, and the ranking comes back.
  const corner = await boxOf(map);
  await page.mouse.move(corner.x + 5, corner.y + 5);
  await page.mouse.down();
  await page.mouse.move(corner.x + 45, corner.y + 5);
  await page.mouse.up();
  await expect.poll(async () => (await boxOf(monthRing)).x).toBeGreaterThan(innermost.x + 30);
  expect(await card("Rarely").isVisible()).toBe(true);
  await page.mouse.click(corner.x + 5, corner.y + 5);
  await ranking.waitFor();

  await circle(ann).click();
  await card("Ann Lee").getByText("30 mentions").waitFor();
  await page.getByRole("group", { name: "Filter by entity type" }).getByText("Person").click();
  await ranking.waitFor();
  // Pressing "Person" takes people off the map, so the selected Ann loses her circle and her place
  // in the address together.
  expect([await circle(ann).count(), page.url().includes("node=")]).toEqual([0, false]);

  await page.setViewportSize({ width: 860, height: 800 });
  // In a narrow window the ranking moves down, below the middle of the map.
  await expect.poll(async () => (await boxOf(ranking)).y > (await centreOf(map))[1]).toBe(true);
  for (const name of ["Zoom in", "Refresh"])
    for (const other of [ranking, page.locator("textarea")])
      expect(overlap(await boxOf(button(name)), await boxOf(other))).toBe(false);
});

test("an entity's profile leads to its relations, memories, quotes and a chat about it", async () => {
  await using sample = await openSample();
  const { page } = sample;
  const { map, card, button } = relationsOf(page);
  const maggie = sample.node("Maggie Thorne");
  const section = (name: string) => card("Maggie Thorne").getByRole("region", { name });
  async function openProfile(): Promise<void> {
    await sample.show({ view: "relations", node: maggie });
    await button("Open entity profile").click();
  }

  await openProfile();
  const related = await section("Related entities").getByRole("button").count();
  // Without this check, a profile with no relations and a map with no lines would agree at 0 and
  // pass.
  expect(related).toBeGreaterThan(0);
  expect(await map.locator("line").count()).toBe(related);

  await button(/^Sources and evidence/).click();
  await button("Show in source").first().click();
  await page.waitForURL(/fileHit=chunk_/);

  // Each path leads away from the profile, so it is opened afresh before the next one.
  await openProfile();
  await section("Knowledge about it").getByRole("button").first().click();
  // Either order of the two parameters in the address will do.
  await page.waitForURL(/view=graph.*node=|node=.*view=graph/);

  await openProfile();
  await section("My memories mentioning it").getByText("Maggie visited").click();
  await card("Maggie visited").getByRole("button", { name: "Maggie Thorne" }).click();

  await button("Open entity profile").click();
  await button("Ask my memory about this").click();
  // The draft must name the node by its id, not just by a name that several nodes could share.
  await expect
    .poll(() => page.locator("textarea").inputValue())
    .toContain(`(memory node ${maggie})`);
  expect(page.url()).toContain("agent=new");
});
