import { expect, test } from "vitest";
import {
  bucketKey,
  bucketRange,
  Granularity,
  periodKey,
  periodName,
  periodOfKey,
} from "./periods.ts";

test.each([
  ["2024-03-07", "week", "2024-03-01"],
  ["2024-03-08", "week", "2024-03-02"],
  ["2024-03-31", "week", "2024-03-04"],
  ["2024", "month", "2024-01"],
  ["2024-05", "day", "2024-05-01"],
  ["0618-06", "year", "0618"],
  ["last spring", "year", ""],
] as const)("%s by %s is in %j", (time, granularity, key) => {
  expect(bucketKey(time, granularity)).toBe(key);
});

test.each([
  ["2024-02-01", "week", "2024-02-01–07"],
  ["2024-02-04", "week", "2024-02-22–29"],
  ["2024-12-04", "week", "2024-12-22–31"],
  ["2024-02-04", "day", "2024-02-04"],
] as const)("%s by %s is called %s", (key, granularity, name) => {
  expect(periodName(periodOfKey(key, granularity), granularity)).toBe(name);
});

test("a period holds exactly the times that have its key", () => {
  for (const granularity of Granularity) {
    for (const day of ["2024-02-29", "2024-12-31", "2023-03-14", "0099-01-22"]) {
      const key = bucketKey(day, granularity);
      const { from, to } = bucketRange(key, granularity);
      const inside = [from, justBefore(to), justBefore(from), to].map(
        (time) => bucketKey(time, granularity) === key,
      );
      expect(inside).toEqual([true, true, false, false]);
    }
  }
});

function justBefore(time: string): string {
  return new Date(Date.parse(time) - 1).toISOString();
}

test("the range of the last year can still be sent to a route", () =>
  expect(bucketRange("9999", "year").to).toMatch(/^9999-12-31T/));

test.each(Granularity)("one %s follows the other without a gap", (gran) => {
  const first = periodOfKey("1999", gran);
  for (let period = first; period < first + 800; period++) {
    const key = periodKey(period, gran);
    const { from, to } = bucketRange(key, gran);
    const lastMoment = new Date(Date.parse(to) - 1).toISOString();
    expect([bucketKey(from, gran), bucketKey(lastMoment, gran)]).toEqual([key, key]);
    expect(periodOfKey(bucketKey(to, gran), gran)).toBe(period + 1);
  }
});
