import { afterEach, beforeAll, expect, test } from "vitest";
import {
  absolutePath,
  basenameOf,
  formatBytes,
  formatDate,
  formatDateTime,
  formatDuration,
  formatPreciseDuration,
  formatRelativeDay,
  formatTokens,
  formatWordCount,
  initLocale,
  relativeToCwd,
  setServerInfo,
  shortCwd,
  tildeCwd,
} from "#window/lib";

const atHome = (home: string) => setServerInfo({ origin: "http://localhost", token: "", home });
beforeAll(() => atHome("/home/me"));
afterEach(() => initLocale("zh"));

// Times of the computer's own zone, whatever it is.
const at = (...parts: [number, number, number, number, number]) => new Date(...parts).toISOString();

test("days are named as people name them", () => {
  const now = new Date(2026, 6, 20, 0, 10);
  const days = [
    at(2026, 6, 20, 9, 5),
    at(2026, 6, 19, 23, 59),
    at(2026, 5, 1, 8, 0),
    at(2025, 6, 19, 8, 0),
  ];
  const read = () => days.map((day) => formatRelativeDay(day, now));
  expect(read()).toEqual(["今天 09:05", "昨天", "6 月 1 日", "2025 年 7 月 19 日"]);
  initLocale("en");
  expect(read()).toEqual(["Today 09:05", "Yesterday", "Jun 1", "Jul 19, 2025"]);
  expect(["", null, "soon"].map((none) => formatRelativeDay(none, now))).toEqual(["", "", ""]);
  expect(formatDateTime(at(2026, 6, 5, 4, 2))).toBe("2026-07-05 04:02");
});

test("a calendar date is shown as it was told", () => {
  const told = ["2026-07-15", "2026-07", "2026"];
  expect(told.map(formatDate)).toEqual(told);
});

test.each([
  [formatDuration, [0, 29, 5400, 7200], ["", "0 分钟", "1 小时 30 分钟", "2 小时"]],
  [
    formatPreciseDuration,
    [-1, 400, 480_000, 465_000, 3_725_000, 3_600_000],
    ["", "1 秒", "8 分钟", "7 分 45 秒", "1 小时 2 分 5 秒", "1 小时"],
  ],
  [
    formatBytes,
    [0, 1023, 1536, 1_048_575, 5_242_880, 1_073_741_824],
    ["", "1023 B", "2 KB", "1024 KB", "5.0 MB", "1.00 GB"],
  ],
  [
    formatTokens,
    [0, 999.6, 1250, 12_000, 99_960, 200_000, 999_999, 1_234_567],
    ["0", "1000", "1.3K", "12K", "100K", "200K", "1000K", "1.2M"],
  ],
  [formatWordCount, [0, 999, 2400, 3000], ["", "999 字", "2.4 千字", "3 千字"]],
])("%o", (format, values, texts) => {
  expect(values.map((value) => format(value))).toEqual(texts);
});

test("paths of every system are made absolute", () => {
  expect(absolutePath("/home/u/p", "../q/./r")).toBe("/home/u/q/r");
  expect(absolutePath("/a", "/x//y/")).toBe("/x/y");
  expect(absolutePath("/a", "../../..")).toBe("/");
  expect(absolutePath("/a", "~/b")).toBe("/home/me/b");
  expect(absolutePath("C:\\work", "..\\..\\..")).toBe("C:\\");
  expect(absolutePath("\\\\server\\share", "notes\\a.md")).toBe("\\\\server\\share\\notes\\a.md");
});

test("paths are shown short and without the user's name", () => {
  expect(relativeToCwd("/a/b", "/a/b/c/d")).toBe("c/d");
  expect(relativeToCwd("/a/b", "/a/b")).toBe("");
  expect(relativeToCwd("/a/b", "/a/bc")).toBeNull();
  expect(basenameOf("C:\\work\\plan.md")).toBe("plan.md");

  const folders = ["/home/me", "/home/me/a/b", "/home/me/a/b/c", "/var/lib/app/data"];
  expect(folders.map(shortCwd)).toEqual(["~", "~/a/b", "~/…/b/c", "app/data"]);

  atHome("C:\\Users\\Me");
  expect(tildeCwd("c:/users/me/Projects")).toBe("~/Projects");
  expect(tildeCwd("C:\\Users\\Melanie")).toBe("C:\\Users\\Melanie");
  atHome("/home/me");
});
