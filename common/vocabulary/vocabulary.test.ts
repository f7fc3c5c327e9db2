import { expect, test } from "vitest";
import {
  calendarTime,
  isMyCognition,
  nodeKindLabel,
  normalizeEntityKind,
  normalizeScope,
  opinionStateOf,
  parseCalendarDate,
  visibleAtZoom,
} from "#vocabulary";

test.for([
  [" Tool ", "concept"],
  ["Person", "person"],
  ["company", null],
  [7, null],
] as const)("the entity kind %j reads as %j", ([value, kind]) => {
  expect(normalizeEntityKind(value)).toBe(kind);
});

test("only an opinion with a known holder is somebody's", () => {
  const mine = {
    assetClass: "cognition",
    kind: "opinion",
    assertedBy: "user",
    attributionBasis: "explicit",
  };
  expect(opinionStateOf({ ...mine, assetClass: "knowledge" })).toBe("self");
  expect(opinionStateOf({ ...mine, assertedBy: "author" })).toBe("other");
  expect(opinionStateOf({ ...mine, attributionBasis: undefined })).toBe("unassigned");
  expect(opinionStateOf({ ...mine, assetClass: "entity" })).toBeNull();
  expect(isMyCognition({ ...mine, stance: "opposed" })).toBe(true);
  expect(isMyCognition({ ...mine, stance: "quoted" })).toBe(false);
  expect(isMyCognition({ ...mine, assetClass: "knowledge", stance: "endorsed" })).toBe(false);
});

test("a memory never shows in a view finer than its time", () => {
  expect(visibleAtZoom("year", "month")).toBe(false);
  expect(visibleAtZoom("month", "month")).toBe(true);
  expect(visibleAtZoom("day", "month")).toBe(true);
  expect(visibleAtZoom("interval", "minute")).toBe(true);
  expect(visibleAtZoom("unknown", "year")).toBe(false);
});

test("claims are facts, topics are structure", () => {
  expect(nodeKindLabel("knowledge", "claim")).toBe("fact");
  expect(nodeKindLabel("knowledge", "method")).toBe("knowledge");
  expect(nodeKindLabel("nav", "root")).toBe("structure");
});

test("a scope has one canonical form", () => {
  const raw = { noGeneralize: false, project: " 灯塔 ", domain: " ", level: "project", extra: 1 };
  expect(JSON.stringify(normalizeScope(raw))).toBe(
    '{"level":"project","project":"灯塔","noGeneralize":false}',
  );
  expect(normalizeScope(undefined)).toEqual({ level: "task" });
  expect(normalizeScope({ level: "planet" })).toBeUndefined();
});

test.for([
  ["2025", new Date(2025, 0, 1)],
  [" 2025-03 ", new Date(2025, 2, 1)],
  ["2024-02-29", new Date(2024, 1, 29)],
  ["2025-03-09T18:00:00+08:00", new Date(Date.UTC(2025, 2, 9, 10))],
  ["2025-03-09 10:00", new Date(2025, 2, 9, 10)],
] as const)("%s is a date", ([text, date]) => {
  expect(parseCalendarDate(text)).toEqual(date);
});

test("a two-digit year is not taken for one of the last century", () => {
  expect(parseCalendarDate("0099-05-01")?.getFullYear()).toBe(99);
});

test.for([
  "2025-02-29",
  "2025-13",
  "2025-00-10",
  "2024-04-31T10:00:00Z",
  "2025-3-9",
  "20250309",
  "25-03-09",
  "2025-03-09Z",
  "2025-03-09T25:00",
  "",
])("%j is no date", (text) => {
  expect(calendarTime(text)).toBeNull();
});
