/*
 * Checks in which order the versions of a memory are read back, and which of them are forgotten as
 * new ones come in.
 */
import { expect, test } from "vitest";
import { openTestStore } from "#test/samples/store";
import type { VersionRecord } from "./versions.ts";

function version(versionId: string, revision: number): VersionRecord {
  return {
    versionId,
    memoryKind: "node",
    memoryId: "node",
    revision,
    projection: { name: versionId },
    derivedFromContribs: ["contrib"],
    reason: "",
    createdAt: "2026-01-01T00:00:00.000Z",
  };
}

test("the newest version of a memory comes first, also within one revision", () => {
  const { versions } = openTestStore();
  // Written out of order on purpose: "third" and "last" share revision 3, so the row inserted
  // later must win the tie.
  for (const [versionId, revision] of [
    ["first", 1],
    ["third", 3],
    ["second", 2],
    ["last", 3],
  ] as const) {
    versions.insert(version(versionId, revision));
  }
  expect(versions.list("node", "node", 3).map((each) => each.versionId)).toEqual([
    "last",
    "third",
    "second",
  ]);
  expect(versions.latest("node", "node")?.projection).toEqual({ name: "last" });
  // The same id under another kind is another memory.
  expect(versions.latest("edge", "node")).toBeNull();
});

test("a memory that changes all the time keeps its latest versions only", () => {
  const { versions } = openTestStore();
  versions.insert({ ...version("other", 1), memoryId: "other" });
  for (let revision = 1; revision <= 60; revision++) {
    versions.insert(version(`v${revision}`, revision));
  }
  const kept = versions.list("node", "node", 100).map(({ versionId }) => versionId);
  // Of 60 versions the oldest 10 are forgotten, which leaves v11 to v60. The limit of 100 lies
  // above that, so the length shows what is stored and not where the list was cut.
  expect([kept.length, kept[0], kept.at(-1)]).toEqual([50, "v60", "v11"]);
  expect(versions.latest("node", "other")).not.toBeNull();
});
