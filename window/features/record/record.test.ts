import { beforeAll, expect, test } from "vitest";
import type { PipelineStep } from "#api";
import { initLocale } from "#window/lib";
import { recordSteps, stepFamily } from "./steps.ts";
import { tagsAfterDone, tagsAfterEnter } from "./tag-edits.ts";
import { statusLine } from "./texts.ts";

beforeAll(() => initLocale("en"));

/** A document whose steps are written as "key:status:value". */
function record(steps: string, pendingDictionaryCount = 0) {
  return {
    mediaType: "document",
    ingestVia: "upload",
    pendingDictionaryCount,
    steps: steps.split(" ").map((step) => {
      const [key, status, value = "—"] = step.split(":");
      return { key, status, value, label: "", href: null } as PipelineStep;
    }),
  } as const;
}

test.each([
  ["chunk:running extract:running dictionary:pending", 0, "running pending pending"],
  ["chunk:done extract:running:A dictionary:pending", 0, "done running running:A"],
  ["chunk:done extract:done dictionary:running:B", 3, "done attention:B done"],
  ["chunk:done extract:done dictionary:running:B", 0, "done done done"],
  ["transcribe:failed chunk:pending extract:pending", 0, "failed pending pending"],
  ["transcribe:done:A chunk:done:B extract:failed", 0, "done:A · B pending failed"],
])("%s with %i questions is shown as %s", (steps, questions, shown) => {
  const folded = recordSteps(record(steps, questions));
  expect(folded.map(({ status, detail }) => status + (detail && `:${detail}`)).join(" ")).toBe(
    shown,
  );
});

test.each([
  ["audio", "api", "audio"],
  ["conversation", "pull", "file"],
  ["document", "pull", "api"],
] as const)("%s that came by %s has the steps of %s", (mediaType, ingestVia, family) => {
  expect(stepFamily({ ...record("chunk:done"), mediaType, ingestVia })).toBe(family);
});

test.each([
  ["running", 4, 4, "Processing · 99%; original saved safely"],
  ["running", 0, 1, "Processing; original saved safely"],
  ["failed", 2, 5, "Processing failed: unknown reason · 2/5 parts processed · Can be resumed"],
  ["cancelled", 0, 1, "Processing cancelled · Can be resumed"],
  ["interrupted", 2, 5, "Last run didn’t finish; you can resume it · 2/5 parts processed"],
  ["done", 5, 5, ""],
] as const)("%s with %i of %i parts reads %j", (extractStatus, done, total, line) => {
  const windows = { done, total };
  expect(statusLine({ extractStatus, windows, connection: "online", lastError: null })).toBe(line);
});

test.each([
  ["a rename to an existing tag", { a: "b" }, "n", ["a", "x", "b", "n"], ["b", "x", "n"]],
  ["a rename to nothing", { a: "  " }, "n", ["a", "x", "b", "n"], ["a", "x", "b", "n"]],
  ["a deleted tag typed again", { x: null }, "x", null, ["a", "b", "x"]],
  ["a new tag that a rename takes", { a: " n " }, "n", null, null],
  ["pending edits", { a: "c", b: null }, "n", ["a", "x", "b", "n"], ["c", "x", "n"]],
])("what Enter and Done save after %s", (_, changes, added, onEnter, onDone) => {
  const [tags, edits] = [["a", "x", "b"], new Map(Object.entries(changes))];
  expect(tagsAfterEnter(tags, edits, added)).toEqual(onEnter);
  expect(tagsAfterDone(tags, edits, added)).toEqual(onDone);
});
