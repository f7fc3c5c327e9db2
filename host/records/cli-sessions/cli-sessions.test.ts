import { mkdtempSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join, relative } from "node:path";
import { afterAll, expect, test } from "vitest";
import type { CliSessionKind } from "#api";
import { claudeLine, codexLine, codexMeta, jsonl, writeLines } from "#test/samples/cli-sessions";
import { joinTurns, listCliSessionFiles, parseCliSessionFile } from "../index.ts";

const home = mkdtempSync(join(tmpdir(), "kestrilon-sessions-"));
afterAll(() => rmSync(home, { recursive: true }));

function parse(kind: CliSessionKind, content: string, name = "session.jsonl") {
  const path = join(home, name);
  writeFileSync(path, content);
  return parseCliSessionFile({ kind, path }, new Map([["thread", "Named by Codex"]]));
}

test("of a Claude Code session only what was typed and answered is left", async () => {
  const session = await parse(
    "claude-code",
    jsonl([
      claudeLine(1, "user", "Caveat", { isMeta: true, sessionId: "s1", cwd: "/tea" }),
      claudeLine(2, "user", `${"Why ".repeat(20)}\nand how?`, {
        sessionId: "other",
        cwd: "/other",
      }),
      claudeLine(3, "assistant", [
        { type: "thinking", thinking: "Hm" },
        { type: "text", text: " Let me look. " },
      ]),
      claudeLine(4, "assistant", [{ type: "tool_use", name: "Read" }]),
      claudeLine(5, "user", [{ type: "tool_result", content: [{ type: "text", text: "secret" }] }]),
      claudeLine(6, "assistant", "A side thread", { isSidechain: true }),
      claudeLine(7, "assistant", "Because."),
      claudeLine(8, "user", "Summary", { isCompactSummary: true }),
    ]),
  );
  expect(session).toMatchObject({ id: "s1", cwd: "/tea", title: `${"Why ".repeat(15)}…` });
  expect(joinTurns(session!.lines).slice(1)).toMatchObject([
    { id: "u7", role: "assistant", text: "Let me look.\n\nBecause.", ts: session!.lastAt },
  ]);
});

test.each([
  ["a <system-reminder>x\ny</system-reminder>b<system-reminder></system-reminder> ", "a b"],
  ["a <system-reminder> never closed", "a <system-reminder> never closed"],
  ["< 3 is a heart", "< 3 is a heart"],
  ["<system-reminder>x</system-reminder>", undefined],
  ["<command-name>/clear</command-name>", undefined],
  ['<IDE_opened path="a">b', undefined],
  ["# AGENTS.md instructions for /tea", undefined],
  ["[Request interrupted by user]", undefined],
])("the user's %j is taken as %j", async (text, said) => {
  expect((await parse("claude-code", jsonl([claudeLine(1, "user", text)])))?.lines[0]?.text).toBe(
    said,
  );
});

test("a Codex thread goes by its first description, and by its name in the index", async () => {
  const said = [
    codexLine(1, "developer", "Rules"),
    codexLine(2, "user", "Hello"),
    codexMeta("resumed", "/other"),
  ];
  expect(await parse("codex", jsonl([codexMeta("thread", "/tea"), ...said]))).toMatchObject({
    id: "thread",
    cwd: "/tea",
    title: "Named by Codex",
    startedAt: Date.UTC(2026, 2, 1),
    lines: [{ id: "3", text: "Hello" }],
  });
  const id = "0199aaaa-BBBB-cccc-dddd-eeeeeeeeeeee";
  expect(await parse("codex", jsonl(said.slice(0, 2)), `rollout-2026-${id}.jsonl`)).toMatchObject({
    id,
    title: "Hello",
  });
});

test("lines end at line feeds only, are of any length, and may be unfinished", async () => {
  const texts = ["a\u2028b", "茶".repeat(300_000), "c"];
  const [first, ...rest] = texts.map((text, at) => JSON.stringify(codexLine(at, "user", text)));
  const session = await parse(
    "codex",
    `${first}\r\n\n[1]\n${rest.join("\n")}\n${first!.slice(0, -9)}`,
  );
  expect(session!.lines.map(({ id }) => id)).toEqual(["1", "4", "5"]);
  expect(session!.lines.every(({ text }, at) => text === texts[at])).toBe(true);
  expect((await parse("codex", first!))?.lines).toHaveLength(1);
});

test.each([
  ["claude-code", ["p/a.jsonl"], ["top.jsonl", "p/a/subagents/b.jsonl", "p/notes.md"]],
  [
    "codex",
    ["2026/03/01/rollout-b.jsonl", "rollout-a.jsonl"],
    ["2026/03/01/x/rollout-c.jsonl", "2026/d.jsonl"],
  ],
] as const)("the session files of %s are found at their depth", async (kind, sessions, others) => {
  const root = join(home, kind);
  expect(await listCliSessionFiles(kind, root)).toBeNull();
  for (const file of [...sessions, ...others]) writeLines(root, file, []);
  symlinkSync(root, join(root, "again"), "junction");
  const found = await listCliSessionFiles(kind, root);
  expect(found!.map((path) => relative(root, path).replaceAll("\\", "/")).toSorted()).toEqual(
    sessions,
  );
});
