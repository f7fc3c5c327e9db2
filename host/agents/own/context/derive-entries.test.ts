import { expect, test } from "vitest";
import { parseStoredEventBody, type SessionEvent } from "#harness";
import type { Model } from "#models";
import { deriveEntries } from "./derive-entries.ts";

const model = {
  api: "anthropic-messages",
  provider: "anthropic",
  id: "m",
  input: ["text", "image"],
} as Model;

/** A log of these events, with the fields that nobody looks at filled in. */
function log(...bodies: ({ type: string } & Record<string, unknown>)[]): SessionEvent[] {
  return bodies.map((body, i) => {
    const common = {
      runId: "r",
      itemId: `i${i + 1}`,
      preTokens: null,
      postTokens: null,
      note: null,
    };
    return { ...parseStoredEventBody({ ...common, ...body }), seq: i + 1, ts: i } as SessionEvent;
  });
}

const user = (text: string, rest = {}) => ({ type: "message/user", text, ...rest });
const reply = (text: string, rest = {}) => ({
  type: "message/assistant",
  text,
  reasoning: null,
  ...rest,
});
const call = (callId: string) => ({ type: "tool/call", callId, name: "read" });
const answer = (callId: string, output = callId) => ({
  type: "tool/result",
  callId,
  output,
  isError: false,
});
const compacted = (rest: object) => ({ type: "compaction/completed", ...rest });
const boundary = { type: "context/boundary", generation: 1, reason: "manual" };

const DAY = /\|?（系统时间参考:\d{4}-\d\d-\d\d;非用户输入）$/;

const inShort = async (events: SessionEvent[]) =>
  (await deriveEntries(events, model)).map(({ kind, message }) => {
    const { content } = message as { content: string | { text?: string }[] };
    const text = typeof content === "string" ? content : content.map((part) => part.text).join("|");
    return `${kind} ${kind === "summary" ? /summary>\n(.*)\n/.exec(text)![1] : text.replace(DAY, "")}`;
  });

test.each<[string, SessionEvent[], string[]]>([
  [
    "everything",
    log(user("a"), reply("b"), call("c"), answer("c")),
    ["user a", "assistant b", "toolResult c"],
  ],
  [
    "no message that the user took back",
    log(
      { ...user("a"), runId: "r1" },
      { type: "run/interrupted", runId: "r1", reason: "retract" },
      { ...user("b"), runId: "r2" },
    ),
    ["user b"],
  ],
  ["nothing before a boundary", log(user("a"), boundary, user("b")), ["user b"]],
  ["nothing right after a boundary", log(user("a"), boundary), []],
  [
    "a summary in place of what it covers",
    log(
      user("a"),
      user("b"),
      reply("c"),
      compacted({ summary: "old", retainedFromSeq: 2 }),
      compacted({ summary: "a and b", retainedFromSeq: 3 }),
      user("d"),
    ),
    ["summary a and b", "request b", "assistant c", "user d"],
  ],
  [
    "no summary of what lies before a boundary",
    log(user("a"), boundary, user("b"), compacted({ summary: "a", retainedFromSeq: 1 })),
    ["user b"],
  ],
  [
    "reminders and the note of a restore",
    log(
      { type: "message/system", reason: "repeat-tool-call", text: "again" },
      { type: "ext/kestrilon/restored", data: { contextNote: "moved" } },
      { type: "ext/kestrilon/restored", data: 1 },
    ),
    ["user again", "user moved"],
  ],
  [
    "no reply that was blank",
    log(
      reply(" "),
      reply("", { blocks: [{ type: "thinking", text: "hm" }] }),
      reply("", {
        blocks: [
          { type: "thinking", text: "hm", signature: "s" },
          { type: "text", text: "\n" },
        ],
      }),
    ),
    [],
  ],
])("the model sees %s", async (_, events, seen) => {
  expect(await inShort(events)).toEqual(seen);
});

test("a trimmed output keeps its ends, and its tool's name from before", async () => {
  const long = `${"a".repeat(4096)}${"b".repeat(4000)}${"c".repeat(1024)}`;
  const events = log(
    call("x"),
    call("y"),
    answer("x", long),
    answer("y", "y".repeat(8192)),
    compacted({ summary: "s", retainedFromSeq: 3, prunedCallIds: ["x", "y"] }),
  );
  const [, x, y] = (await deriveEntries(events, model)).map(({ message }) => message);
  expect(x).toMatchObject({
    toolName: "read",
    content: [{ text: expect.stringMatching(/^a{4096}\n\n\[.*\]\n\nc{1024}$/) }],
  });
  expect(y).toMatchObject({ content: [{ text: "y".repeat(8192) }] });
});

test("a reply goes back as its vendor gave it", async () => {
  const blocks = [
    { type: "thinking", text: "hm", signature: "s1" },
    { type: "thinking", text: "unsigned" },
    { type: "text", text: "", signature: null },
    { type: "text", text: "Tea", signature: "s2" },
    { type: "toolCall", id: "c", name: "read", args: { path: "a" }, signature: "s3" },
    { type: "thinking", text: "and then", signature: "s4" },
  ];
  const providerState = {
    api: "openai-responses",
    provider: "openai",
    model: "gpt",
    responseId: "r1",
  };
  const [entry] = await deriveEntries(log(reply("Tea", { blocks, providerState })), model);
  expect(entry!.message).toMatchObject({
    api: "openai-responses",
    provider: "openai",
    model: "gpt",
    responseId: "r1",
    stopReason: "toolUse",
    content: [
      { type: "thinking", thinking: "hm", thinkingSignature: "s1" },
      { type: "text", text: "Tea", textSignature: "s2" },
      { type: "toolCall", id: "c", name: "read", arguments: { path: "a" }, thoughtSignature: "s3" },
    ],
  });
});

test("a message carries its skill, its id and its files", async () => {
  const attachments = [{ id: "f", name: "a.pdf", mime: "application/pdf", size: 1, kind: "file" }];
  const events = log(user("Sum up", { skill: "brain", attachments }));
  const [entry] = await deriveEntries(events, model, { userTextRefs: true });
  const [said] = entry!.message.content as { text: string }[];
  expect(said!.text).toMatch(
    /^\[用户指定用技能「brain」.*\]\n\nSum up\n\n\[用户原文引用:messageId=i1;此标记不是正文\]\n\n\[附件:a\.pdf\]$/,
  );
});
