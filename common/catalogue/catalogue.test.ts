/*
 * Holds the languages together: English must have the same keys and placeholders as Chinese, and
 * Traditional Chinese must equal a fresh conversion of it.
 */
import { expect, test } from "vitest";
import { loadAllTexts, type Texts } from "./index.ts";
import { toTraditional } from "./to-traditional.ts";

const resources = await loadAllTexts();
const NAMESPACES = Object.keys(resources.zh) as (keyof Texts)[];

type Tree = string | Tree[] | { [key: string]: Tree };

/** Each text's full key with its placeholders; an English plural pair counts as its one key. */
function outline(tree: Tree, path = ""): Record<string, string> {
  if (typeof tree !== "object") {
    // Sorted and without repeats, so a translation may reorder or repeat a placeholder but not
    // drop or add one.
    const placeholders = [...new Set(tree.match(/\{\{\w+\}\}/g))].toSorted().join("");
    // Keys .row_one and .row_other both become .row, and in the merge the later one's placeholders
    // win.
    return { [path.replace(/_(one|other)$/, "")]: placeholders };
  }
  return Object.assign(
    {},
    ...Object.entries(tree).map(([key, inner]) => outline(inner, `${path}.${key}`)),
  );
}

test.each(NAMESPACES)("%s says the same in every language", (name) => {
  const { zh, en } = resources;
  expect(outline(en[name])).toEqual(outline(zh[name]));
});

test("the Traditional Chinese texts are up to date: npm run traditional", () => {
  expect(resources["zh-Hant"]).toEqual(JSON.parse(toTraditional(JSON.stringify(resources.zh))));
  expect(toTraditional('{"row":"本轮回忆","week":"周"}')).toBe('{"row":"本輪回憶","week":"週"}');
});
