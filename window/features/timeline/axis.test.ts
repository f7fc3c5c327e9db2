import { expect, test } from "vitest";
import type { TimelineBucketsResponse } from "#api";
import { periodKey, periodOfKey, type Granularity } from "#vocabulary";
import {
  axisOf,
  drill,
  granularityFor,
  leapt,
  periodsIn,
  shifted,
  shownWindow,
  windowFor,
  type Axis,
  type EventTimes,
  type TimelineWindow,
} from "./axis.ts";

const NOW = new Date(2026, 2, 15);

function axisWith(gran: Granularity, earliest: string | null, ...keys: string[]): Axis {
  const response = { earliest, buckets: keys.map((key) => ({ key })) };
  return axisOf(response as TimelineBucketsResponse, gran, NOW);
}

/** The first and the last key shown, and the selected one in brackets. */
function told(chosen: TimelineWindow | undefined, axis: Axis): string {
  const shown = shownWindow(chosen, axis);
  const keys = periodsIn(shown, axis).map((period) => periodKey(period, axis.gran));
  return `${keys[0]} [${keys[shown.sel]}] ${keys.at(-1)}`;
}

test.each<[Granularity, string | null, string[], string]>([
  ["year", null, [], "2026 [2026] 2026"],
  ["month", null, [], "2026-01 [2026-03] 2026-03"],
  ["month", "2024-02-10", ["2024-02", "2024-03"], "2024-01 [2024-03] 2024-05"],
  ["week", "2025-01-01", ["2025-01-01", "2027-06-04"], "2027-05-04 [2027-06-04] 2027-06-04"],
  ["year", "2020", ["2020", "2026", "2027"], "2023 [2027] 2027"],
  ["day", "2027-06-09", ["2027-06-09", "9999-01-02"], "9998-12-29 [9999-01-02] 9999-01-02"],
])(
  "by %s, since %j, with memories in %j, the timeline opens on %s",
  (gran, earliest, keys, shown) =>
    expect(told(undefined, axisWith(gran, earliest, ...keys))).toBe(shown),
);

test("a shift keeps the selected position, and ends with the axis", () => {
  const axis = axisWith("month", "2024-02-10", "2024-03");
  const shown = shownWindow(undefined, axis);
  expect([1, -1, 99].map((steps) => told(shifted(shown, steps, axis), axis))).toEqual([
    "2024-02 [2024-04] 2024-06",
    "2024-01 [2024-03] 2024-05",
    "2025-11 [2026-01] 2026-03",
  ]);
});

test("a leap crosses the empty years to the next memories", () => {
  const axis = axisWith("year", "0800", "9999");
  const filled = [800, 2024, 9999];
  const middle = leapt(shownWindow(undefined, axis), -1, filled, axis);
  expect(told(middle, axis)).toBe("2022 [2024] 2026");
  expect(told(leapt(middle, -1, filled, axis), axis)).toBe("0800 [0800] 0804");
  expect(told(leapt(middle, 1, filled, axis), axis)).toBe("9995 [9999] 9999");
});

test.each<[Granularity, string, string | null]>([
  ["year", "2024", "2024-04 [2024-04] 2024-08"],
  ["year", "2026", "2025-11 [2026-01] 2026-03"],
  ["month", "2024-12", "2024-12-01 [2024-12-01] 2025-01-01"],
  ["week", "2024-02-04", "2024-02-22 [2024-02-22] 2024-02-26"],
  ["day", "2024-02-04", null],
])("the %s %s opens on %s", (gran, key, shown) => {
  const finer = drill(periodOfKey(key, gran), axisWith(gran, "2020"));
  expect(finer && told(finer.window, axisWith(finer.gran, "2020"))).toBe(shown);
});

const times = (given: Partial<EventTimes>): EventTimes => ({
  occurredAt: null,
  timePrecision: "day",
  ...given,
});

test.each<[Partial<EventTimes>, Granularity, Granularity]>([
  [{ occurredAt: "2024", timePrecision: "year" }, "month", "year"],
  [{ occurredAt: "2024-05", timePrecision: "month" }, "day", "month"],
  [{ occurredAt: "2024-05", timePrecision: "month" }, "year", "year"],
  [{ occurredAt: "2024-05-06", timePrecision: "week" }, "day", "week"],
  [{ occurredAt: "2024-05-06T10:00", timePrecision: "minute" }, "day", "day"],
  [{ validFrom: "2024-05" }, "week", "month"],
])("%j, opened among %ss, is shown among %ss", (given, current, needed) =>
  expect(granularityFor(times(given), current)).toBe(needed),
);

test.each<[Partial<EventTimes>, string | null]>([
  [{ occurredAt: "2024-05-06" }, "2024-03 [2024-05] 2024-07"],
  [{ occurredAt: "2026-02-06" }, "2025-11 [2026-02] 2026-03"],
  [{ occurredAt: "2019-01-01" }, null],
  [{ validFrom: "2022-05" }, null],
  [{ validFrom: "2022-05", validTo: "2025-11" }, null],
  [{ validFrom: "2022-05", validTo: "2025-10" }, "2022-03 [2022-05] 2022-07"],
])("%j moves the last five months to %j", (given, shown) => {
  const axis = axisWith("month", "2020");
  const window = windowFor(times(given), shownWindow(undefined, axis), axis);
  expect(window && told(window, axis)).toBe(shown);
});
