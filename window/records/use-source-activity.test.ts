/*
 * Feeds activityFinished pairs of made-up overviews and checks whether the step between them
 * counts as an arrival or an end. Counts not named are zero, except done at 500, and the revision
 * stays 1, so a case differs only in what it spells out.
 */
import { expect, test } from "vitest";
import type { SourceActivity } from "#api";
import { activityFinished } from "./use-source-activity.ts";

/** `pending` gives each listed record's state by its id. */
const overview = (counts: object, pending: Record<string, string> = {}, revision = 1) =>
  ({
    revision,
    counts: { running: 0, waiting: 0, failed: 0, interrupted: 0, done: 500, ...counts },
    pending: Object.entries(pending).map(([sourceId, extractStatus]) => ({
      sourceId,
      extractStatus,
    })),
  }) as SourceActivity;

// Waiting 1 to running 1 keeps their sum at 1, so nothing finished. In the swap running stays at
// 2, and only the missing a shows the change. The last case differs in its revision alone.
test.each([
  [
    "nothing",
    overview({ running: 1 }, { a: "queued" }),
    overview({ running: 1 }, { a: "running" }),
    false,
  ],
  [
    "a model at last",
    overview({ waiting: 1 }, { a: "waiting" }),
    overview({ running: 1 }, { a: "queued" }),
    false,
  ],
  ["fewer at work", overview({ running: 90 }), overview({ running: 89 }), true],
  ["a failure", overview({}), overview({ failed: 1 }), true],
  ["an arrival", overview({}), overview({ running: 1 }, { a: "queued" }), true],
  [
    "one in place of another",
    overview({ running: 2 }, { a: "running", b: "queued" }),
    overview({ running: 2 }, { b: "running" }),
    true,
  ],
  ["a record that came and was read unseen", overview({}), overview({}, {}, 2), true],
])("between two overviews: %s", (_, before, now, isChange) => {
  expect(activityFinished(before, now)).toBe(isChange);
});
