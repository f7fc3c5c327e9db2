import { expect, test } from "vitest";
import { anchorKeyOf, coveredBy } from "./index.ts";

test.each([
  [{ key: "k", turnId: "t" }, undefined, "k"],
  [{ key: "", turnId: "t", path: ["A"] }, 2, "turn:t"],
  [{ path: ["A", "B"] }, 2, "para:A/B#2"],
  [{ path: ["A", "B"] }, undefined, "ord:v3:7"],
  [{ path: [] }, 2, "ord:v3:7"],
])("the key of the anchor %j", (anchor, paragraph, key) => {
  expect(anchorKeyOf(anchor, 3, 7, paragraph)).toBe(key);
});

test.each([
  [["turn:a", "turn:b"], true, "covered"],
  [["turn:a", "turn:c"], true, "partial"],
  [["turn:c"], true, "unknown"],
  [[], true, "unknown"],
  [["ord:v1:0"], true, "covered"],
  [["ord:v1:0", "turn:a"], false, "unknown"],
  [["turn:a"], false, "covered"],
])("%j, of the same version: %s, is %s", (older, sameVersion, expected) => {
  const newer = { anchors: ["turn:b", "turn:a", "ord:v1:0"] };
  expect(coveredBy({ anchors: older }, newer, sameVersion)).toBe(expected);
});
