/*
 * Checks the sample library that one running program holds for all three tests. The first compares
 * its database with the readings written beside the records, the second asks a question in the
 * chat, and the third runs the picture tour over a sound screen and a broken one. The expected
 * values are derived from the samples themselves, so a new sample needs no change here as long as
 * it keeps to the same rules.
 */
import { mkdtempDisposableSync, readdirSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { DatabaseSync } from "node:sqlite";
import { afterAll, beforeAll, expect, test } from "vitest";
import { openSample, type Sample } from "../sample/index.ts";
import { LIFE, TOPICS } from "../samples/life/index.ts";
import { tour } from "../tour/tour.ts";

let sample: Sample;
// `void` drops the value of the assignment, because Vitest would take a function returned from
// this hook as its clean-up.
beforeAll(async () => void (sample = await openSample()));
afterAll(() => sample.close());

/**
 * Opened read-only, since the program has the same file in use. Each row becomes its values, so a
 * query for one column gives a flat list.
 */
function column(sql: string): unknown[] {
  const file = join(sample.program.userData, "profiles/default/data/kestrilon.db");
  using db = new DatabaseSync(file, { readOnly: true });
  return db.prepare(sql).all().flatMap(Object.values);
}

test("all that is written beside the records has become active memories, over three years", () => {
  const readings = LIFE.flatMap(({ reading }) => reading ?? []);
  expect(
    column("SELECT quote FROM memory_evidence WHERE kind = 'quote' AND match_status <> 'matched'"),
  ).toEqual([]);
  // One "active" for each edge written in the samples: a missing edge, a surplus one and one with
  // another status all fail the same comparison.
  expect(
    column(
      "SELECT status FROM graph_edges WHERE relation NOT IN ('alias_of', 'member_of_cluster')",
    ),
  ).toEqual(readings.flatMap(({ edges = [] }) => edges.map(() => "active")));
  expect(column("SELECT title FROM memory_events")).toHaveLength(
    readings.flatMap(({ memory_events = [] }) => memory_events).length,
  );
  // The first four characters are the year, and more than two different ones means at least three.
  expect(column("SELECT DISTINCT substr(captured_at, 1, 4) FROM sources").length).toBeGreaterThan(
    2,
  );
  expect(
    column(
      "SELECT name FROM graph_nodes WHERE asset_class = 'nav' AND lifecycle_status = 'active' ORDER BY name",
    ),
  ).toEqual(TOPICS.map(({ name }) => name));
  // Sets, because a name can belong to several nodes, as the last check of this test shows.
  expect(new Set(column("SELECT name FROM graph_nodes WHERE asset_class <> 'nav'"))).toEqual(
    new Set(readings.flatMap(({ assets }) => assets.map(({ name }) => name))),
  );
  // A name that the user has explained is one person; one that nobody has is a question.
  expect(
    column("SELECT name FROM graph_nodes WHERE name IN ('陈默', 'Priya Nair') ORDER BY name"),
  ).toEqual(["Priya Nair", "Priya Nair", "陈默"]);
});

test("any question gets an answer with marks and sources", async () => {
  const { page } = sample;
  await page.getByRole("textbox").last().fill("绿茶用多少度的水？");
  await page.keyboard.press("Enter");
  await page.getByTitle("View citation 1").first().waitFor();
  const sources = page.getByRole("navigation", { name: "Answer citations" });
  await expect.poll(() => sources.textContent()).toContain("冲泡手册");
});

test("the tour leaves pictures, and says what is wrong with a screen", async () => {
  using folder = mkdtempDisposableSync(join(tmpdir(), "kestrilon-tour-"));
  // Three faults of different kinds: an error thrown from a timer, so that it reaches the page and
  // not the caller of `evaluate`; a text key shown as it is; and a request without credentials.
  const broken = `{
    setTimeout(() => { throw new Error("No such node"); });
    document.querySelector("main").append("settings.noSuchText");
    kestrilon.getServerInfo().then(({ origin }) => fetch(origin + "/api/sources"));
  }`;
  const screens = { sound: () => sample.show(), broken: () => sample.page.evaluate(broken) };
  const looks = { languages: ["en"], themes: ["dark"], sizes: ["small"] } as const;
  // Sorted, as the three reports may come in any order. The list is exact, so the sound screen
  // must have nothing reported; both screens still leave a picture.
  expect((await tour(sample, screens, looks, folder.path)).toSorted()).toEqual([
    expect.stringMatching(/^broken-en: answered 401: GET .*\/api\/sources$/),
    "broken-en: shows the key settings.noSuchText",
    "broken-en: throws: No such node",
  ]);
  expect(readdirSync(folder.path)).toEqual(["broken-en-dark-small.png", "sound-en-dark-small.png"]);
});
