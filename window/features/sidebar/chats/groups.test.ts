/*
 * Checks how `groupSessions` orders, names and hides groups. Each case overrides some preferences
 * and lists the names expected from one fixed set of chats.
 */
import { expect, test } from "vitest";
import type { SessionListItem } from "#harness";
import type { GroupPreferences } from "#window/lib";
import { groupSessions } from "./groups.ts";

const chat = (cwd: string, createdAt: number, updatedAt = createdAt) =>
  ({ cwd, cwdManaged: cwd.startsWith("/managed"), createdAt, updatedAt }) as SessionListItem;
/**
 * /a has the latest change, 20, but its first chat dates from 1, so it ranks below /c (3) and /b
 * (2).
 */
const chats = [
  chat("/managed/1", 9),
  chat("/a", 1, 20),
  chat("/b", 2),
  chat("/a", 5),
  chat("/c", 3),
  chat("/managed/2", 8),
];

test.for<[string, Partial<GroupPreferences>, (string | null)[]]>([
  ["the folder that was begun last stands first", {}, ["c", "b", "a", null]],
  [
    "a new folder stands above the arranged ones",
    { order: ["/a", "/gone", "/b"] },
    ["c", "a", "b", null],
  ],
  ["an alias takes the name's place", { names: { "/b": "Boats" } }, ["c", "Boats", "a", null]],
  [
    "a removed group stays away when an old chat goes on",
    { ungrouped: { "/a": 6 } },
    ["c", "b", null],
  ],
  ["a later chat brings it back", { ungrouped: { "/a": 4 } }, ["c", "b", "a", null]],
])("%s", ([, prefs, names]) => {
  // In the arranged case /c isn't in `order`, so its index of -1 puts it above /a at 0 and /b at
  // 2.
  const groups = groupSessions(chats, {
    order: [],
    collapsed: [],
    names: {},
    ungrouped: {},
    ...prefs,
  });
  expect(groups.map(({ name }) => name)).toEqual(names);
  expect(groups.at(-1)?.sessions).toHaveLength(2);
});
