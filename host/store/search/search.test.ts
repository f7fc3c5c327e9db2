import { expect, test } from "vitest";
import { sampleNode } from "#test/samples/records";
import { openTestStore } from "#test/samples/store";

test.each([
  // Found by their beginning, such names come behind the best with the word itself.
  [
    ["day"],
    ["free day", "a day off after day4", "day1 day2 day3", "on that day it rained in town"],
  ],
  [
    ["iphone", "iphone15"],
    ["iphone15", "iphone cover", "iphone12"],
  ],
])("names with a number: %j", (terms, texts) => {
  const store = openTestStore();
  for (const text of texts.toSorted()) store.graph.writeNode(sampleNode({ nodeId: text }), text);
  const { items, more } = store.search.nodes(terms, { limit: texts.length });
  expect(items.map(({ id }) => id)).toEqual(texts);
  expect(more).toBe(false);
});
