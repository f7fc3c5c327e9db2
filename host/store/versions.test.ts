import { expect, test } from "vitest";
import { openTestStore } from "./testing.ts";

test("the newest version of a memory comes first, also within one revision", () => {
  const { versions } = openTestStore();
  for (const [versionId, revision] of [
    ["first", 1],
    ["third", 3],
    ["second", 2],
    ["last", 3],
  ] as const) {
    versions.insert({
      versionId,
      memoryKind: "node",
      memoryId: "node",
      revision,
      projection: { name: versionId },
      derivedFromContribs: ["contrib"],
      reason: "",
      createdAt: "2026-01-01T00:00:00.000Z",
    });
  }
  expect(versions.list("node", "node", 3).map((each) => each.versionId)).toEqual([
    "last",
    "third",
    "second",
  ]);
  expect(versions.latest("node", "node")?.projection).toEqual({ name: "last" });
  expect(versions.latest("edge", "node")).toBeNull();
});
