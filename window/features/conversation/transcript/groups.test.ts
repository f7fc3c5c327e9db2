import { expect, test } from "vitest";
import type { TranscriptItem } from "#harness";
import { i18n, initLocale } from "#window/lib";
import { foldProcess } from "./folds.ts";
import {
  firstUserText,
  groupId,
  groupRuns,
  GrowingGroups,
  isVisibleOutput,
  runItemsOf,
  splitSteers,
} from "./groups.ts";
import { noticeText } from "./notice-text.ts";
import { toolSummary } from "./tool-summary.ts";

/** "u" a request, "s" a steer, "a" an answer, "t" a tool's call, "n" a notice, "i" a card; then its number. */
function transcript(sketch: string): TranscriptItem[] {
  const kinds = { u: "user", s: "user", a: "assistant", t: "tool", n: "notice", i: "ingest" };
  return sketch.split(" ").map((id) => {
    const kind = kinds[id[0] as keyof typeof kinds];
    return {
      id,
      kind,
      text: id,
      title: id,
      steer: id.startsWith("s"),
    } as unknown as TranscriptItem;
  });
}

test.each([
  ["n1 u1 t1 a1 u2 a2", "n1 | u1: t1 a1 | u2: a2"],
  ["u1 i1 i2 n1 u2", "u1: | i1 | i2 | n1 | u2:"],
  ["i1 a1 s1 t1", "i1 | a1 s1 t1"],
  ["u1 s1 t1 s2 a1", "u1: s1 t1 s2 a1"],
])("%s", (sketch, expected) => {
  const groups = groupRuns(transcript(sketch)).map((group) => {
    const items = group.items.map(({ id }) => id).join(" ");
    return group.prompt || group.ingest
      ? `${groupId(group)}${group.prompt ? ":" : ""} ${items}`.trim()
      : items;
  });
  expect(groups.join(" | ")).toBe(expected);
});

const ids = (items: TranscriptItem[]) => items.map(({ id }) => id);

test("while a chat grows, its groups are right and the earlier ones stay the same", () => {
  const growing = new GrowingGroups();
  const whole = transcript("n1 u1 t1 a1 i1 n2 u2 s1 a2 i2 i3 u3 a3");
  for (let length = 0; length <= whole.length; length++) {
    const items = whole.slice(0, length);
    const groups = growing.of(items);
    expect(groups).toEqual(groupRuns(items));
    if (!length) continue;
    const changed = items.with(length - 1, { ...items.at(-1)! });
    const next = growing.of(changed);
    expect(next).toEqual(groupRuns(changed));
    expect(next.slice(0, -2).every((group, index) => group === groups[index])).toBe(true);
  }
  // A run that was taken back leaves the chat as it was.
  expect(growing.of(whole.slice(0, 4))).toEqual(groupRuns(whole.slice(0, 4)));
});

test("a steer sent before the agent began stands under the request, a later one in the turn", () => {
  const { steers, turn } = splitSteers(transcript("s1 s2 t1 s3 a1"));
  expect([ids(steers), ids(turn)]).toEqual([
    ["s1", "s2"],
    ["t1", "s3", "a1"],
  ]);
  expect(splitSteers(transcript("s1")).turn).toEqual([]);
});

test("an empty reply that a stop left behind shows nothing", () => {
  const reply = { kind: "assistant", text: "", reasoning: null, status: "done" };
  expect(isVisibleOutput(reply as TranscriptItem)).toBe(false);
  expect(isVisibleOutput({ ...reply, status: "streaming" } as TranscriptItem)).toBe(true);
});

test("a chat is called by its first words, or by what was first taken into memory", () => {
  expect(firstUserText(transcript("n1 i1 u1"))).toBe("i1");
  const [long] = transcript("u1");
  expect(firstUserText([{ ...long!, text: "长".repeat(50) } as TranscriptItem])).toHaveLength(40);
  expect(firstUserText(transcript("a1"))).toBeNull();
});

test("notices speak the language of the moment", () => {
  const compacted = { code: "compacted", preTokens: 12345, postTokens: 900 } as const;
  const notice = { text: "旧的文字", textCode: compacted };
  initLocale("en");
  expect(noticeText(notice)).toBe("Session compacted (12.3k → 900 tokens)");
  expect(noticeText({ ...notice, textCode: { ...compacted, postTokens: null } })).toBe(
    "Session compacted",
  );
  initLocale("zh");
  expect(noticeText(notice)).toBe(i18n.t("agent:notice.compacted", { pre: "12.3k", post: "900" }));
  expect(noticeText({ text: "旧的文字" })).toBe("旧的文字");
});

test("the parts of a run that cards have cut apart know of each other", () => {
  const groups = groupRuns(transcript("u1 t1 i1 i2 a1 u2 a2"));
  const runs = [0, 3, 4].map((index) => ids([...runItemsOf(groups, index)]).join(" "));
  expect(runs).toEqual(["t1 a1", "t1 a1", "a2"]);
});

test.each([
  ["t1 t2 a1", true, "2 tool calls | a1"],
  ["t1 a1 t2", false, "1 tool call | a1 | t2"],
  ["t1 a1 t2", true, "1 tool call | a1 | 1 tool call"],
  ["t1 a1 t2 a2", false, "2 tool calls · 1 message | a2"],
  ["t1 t2", false, "t1 | t2"],
  ["t1 a1 s1 t2 n1", true, "1 tool call | a1 | s1 | 1 tool call | n1"],
  ["a1", true, "a1"],
])("%s, finished %s, is folded to %s", (sketch, finished, expected) => {
  initLocale("en");
  const segments = foldProcess(transcript(sketch), finished);
  const told = segments.map((part) => (part.kind === "fold" ? part.label : part.item.id));
  expect(told.join(" | ")).toBe(expected);
});

test("an answer's own reasoning moves into the fold before it", () => {
  initLocale("en");
  const answer = { ...transcript("a1")[0]!, reasoning: "Hm" };
  expect(foldProcess([answer], true)).toMatchObject([
    { label: "Thinking", reasoning: "Hm" },
    { item: answer, hideReasoning: true },
  ]);
});

test.each([
  [{ command: "ls", description: " List\n  files " }, "List files"],
  [{ command: ["git", "status"] }, "git status"],
  [{ changes: [{ path: "/tea/a" }, 1, { path: "/tea/b" }, { path: "/c" }] }, "a, b, /c"],
  [{ path: "/tea", pattern: "pot" }, "pot"],
  [{ path: "/tea" }, "/tea"],
  [{ depth: 2, other: " ", name: "tea" }, "tea"],
  [{ userMessageId: "m1", userQuote: "Tom is one person" }, "Tom is one person"],
  [{ depth: 2 }, ""],
  [{ content: "x".repeat(450) }, "x".repeat(200)],
  [null, ""],
])("a call is summed up in one line: %#", (input, line) =>
  expect(toolSummary(input, "/tea")).toBe(line),
);
