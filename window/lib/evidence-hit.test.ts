import { expect, test } from "vitest";
import { formatHit, parseHit } from "./evidence-hit.ts";

test.each([
  [formatHit("c1", [3, 9]), { chunkId: "c1", span: [3, 9] }],
  [formatHit("c1", null), { chunkId: "c1" }],
  ["a@b@3-9", { chunkId: "a@b", span: [3, 9] }],
  ["c1@x", { chunkId: "c1" }],
  ["c1@3-9x", { chunkId: "c1" }],
])("%s is read", (hit, place) => {
  expect(parseHit(hit)).toEqual(place);
});
