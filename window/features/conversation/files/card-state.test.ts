import { beforeEach, expect, test } from "vitest";
import { initLocale, type SourceStatuses } from "#window/lib";
import { cardState } from "./card-state.ts";

beforeEach(() => initLocale("en"));

const tally = { knowledge: 2, cognition: 1 };

test.each([
  [[], "Record deleted"],
  [
    [{ extractStatus: "failed" }, { extractStatus: "running", mediaType: "image" }],
    "Reading image",
  ],
  [[{ extractStatus: "failed" }, { extractStatus: "waiting" }], "Saved · waiting for a model"],
  [
    [{ extractStatus: "failed", failKind: "vision_unsupported" }],
    "Not described · model has no vision",
  ],
  [[{ extractStatus: "done" }, { extractStatus: "interrupted" }], "Processing failed"],
  [[{ extractStatus: "done" }, { extractStatus: "queued" }], "Saved · queued"],
  [[{ extractStatus: "cancelled" }], "Saved · processing cancelled"],
  [[{ extractStatus: "done" }], "Saved to memory"],
  [
    [
      { extractStatus: "done", tally },
      { extractStatus: "done", tally },
    ],
    "Saved to memory · 4 knowledge 2 insights · 2 records",
  ],
])("a file whose records are %j reads %s", (records, text) => {
  const other = { sourceId: "of another file", extractStatus: "running" };
  const items = [other, ...records.map((record, index) => ({ ...record, sourceId: `r${index}` }))];
  expect(cardState(["r0", "r1"], { items } as SourceStatuses).text).toBe(text);
});
