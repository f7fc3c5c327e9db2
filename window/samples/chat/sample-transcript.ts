/*
 * Builds the transcript items that the sample chat shows and that measuring scripts use. Small
 * builders lay the given fields over defaults, and the lists are put together from them.
 * sampleTranscript and pendingApproval go through TranscriptItem.parse, so a wrong field there
 * throws as soon as the module loads; longTranscript and heavyTurn skip the parse, and a mistake
 * in them shows up only later. The recall output and the answer text belong together, joined by
 * evidence ids.
 */
import { TranscriptItem, type TranscriptItem as Item } from "#harness";

// A made-up chat with everything that a transcript can hold.

const evidence = (
  evidenceId: string,
  sourceId: string,
  sourceTitle: string,
  quote: string,
  more: object = {},
) => ({
  evidenceId,
  sourceId,
  sourceTitle,
  quote,
  chunkId: `chunk-${evidenceId}`,
  kind: "quote",
  matchStatus: "matched",
  sourceDeleted: false,
  ...more,
});

/**
 * The marks in the answer below name these evidence ids, so an id changed here must change there
 * too. ev-3 is the one whose source is deleted, which the answer's last sentence mentions.
 * heavyTurn repeats the two hits 20 times, which makes 40 in each of its recalls.
 */
const recalled = {
  count: 3,
  hits: [
    {
      type: "node",
      id: "n1",
      name: "龙井",
      assetClass: "knowledge",
      evidence: [
        evidence("ev-1", "s1", "茶山笔记.md", "龙井在清明前采摘，用八十度的水冲泡。"),
        evidence("ev-2", "s2", "2026-03-02 与林博士的通话.m4a", "水温太高会烫熟嫩芽。"),
      ],
    },
    {
      type: "event",
      id: "e1",
      title: "春天去狮峰山",
      evidence: [
        evidence("ev-3", "s3", "旅行计划", "四月六日上山", { sourceDeleted: true }),
        evidence("ev-4", "s4", "Field notes, autumn.pdf", "The second flush is stronger."),
      ],
    },
  ],
};

/**
 * Puts evidence marks where rendering differs: in running text, in a table cell, in a nested list
 * item and in the closing paragraph. All four ids occur, ev-1 twice.
 */
const answer = `**水温：**用 80~85 度的水[[ev:ev-1]]，不要用沸水——嫩芽会被烫熟[[ev:ev-2]]。第一泡 1~2 分钟就好。

### 三种茶的差别

| 茶 | 水温 | 时间 | 备注 |
| --- | ---: | ---: | --- |
| 龙井 | 80 °C | 90 s | 清明前的更嫩[[ev:ev-1]] |
| 铁观音 | 95 °C | 60 s | 先温杯 |
| 普洱 | 100 °C | 30 s | 第一泡倒掉 |

1. 温杯，倒掉水
2. 投茶 3 克
    - 高杯更好看
    - 盖碗更香[[ev:ev-4]]
3. 沿杯壁注水

> 茶不是越浓越好。

你去年把这次旅行记在了计划里[[ev:ev-3]]，那份记录已经删除。`;

/**
 * The backticks are escaped because the text itself stands in a template literal. The number it
 * quotes follows from its function: 90 * 1.25 ** 2 is 140.625, which rounds to 141.
 */
const code = `The steeping time grows with each infusion. A small function for your notes:

\`\`\`ts
/** Seconds for the given infusion of a green tea. */
export function steep(infusion: number, first = 90): number {
  if (infusion < 1) throw new RangeError("The first infusion is 1");
  return Math.round(first * 1.25 ** (infusion - 1));
}
\`\`\`

Call \`steep(3)\` and you get **141** seconds. See the [brewing guide](https://tea.example/longjing) for *why* it is not linear, and https://tea.example/oolong for darker teas.`;

/**
 * Spread first wherever it is used, so an item can still set its own value, as the first notice
 * does with a runId of null.
 */
const base = { runId: "run", ts: 1 };
const user = (id: string, text: string, more = {}) => ({
  ...base,
  kind: "user",
  id,
  text,
  attachments: [],
  ...more,
});
const assistant = (id: string, text: string, more = {}) => ({
  ...base,
  kind: "assistant",
  id,
  text,
  reasoning: null,
  status: "done",
  ...more,
});
/**
 * The call's id doubles as callId, so giving each call an id of its own keeps both distinct. The
 * input is empty unless more brings one, as the edits of heavyTurn do.
 */
const tool = (id: string, name: string, status: string, more = {}) => ({
  ...base,
  kind: "tool",
  id,
  callId: id,
  name,
  input: {},
  status,
  ...more,
});
/**
 * The defaults describe writing a file; the pending approval replaces title and name to ask for a
 * command instead.
 */
const request = (id: string, more: object) => ({
  id,
  provider: "kestrilon",
  name: "write_file",
  kind: "tool",
  title: "Write tea/steeping.md",
  ...more,
});

/**
 * The order carries meaning: the recall t1 comes before the answer a1 that cites its evidence.
 * Between them the items cover tool calls that are done, failed and cancelled, and notices that
 * inform, report a stop and report a failure.
 */
export const sampleTranscript: Item[] = [
  {
    ...base,
    kind: "notice",
    id: "n0",
    runId: null,
    tone: "info",
    text: "",
    textCode: { code: "compacted", preTokens: 84210, postTokens: 9120 },
  },
  user("u1", "龙井要用多少度的水？我记得林博士说过什么。"),
  tool("t1", "recall", "done", { output: JSON.stringify(recalled, null, 2) }),
  assistant("a1", answer, {
    reasoning: "用户问的是水温。先在记忆里找龙井和林博士的谈话，再核对引文。",
  }),
  user("u2", "Write that down as a function, please.\nAnd keep it short."),
  assistant("a2", "I'll save it next to your notes."),
  tool("t2", "read_file", "done"),
  {
    ...base,
    kind: "approval",
    id: "p1",
    status: "decided",
    decision: { behavior: "allow", scope: "once" },
    request: request("r1", {
      description: "Save the function beside your notes",
      input: { path: "tea/steeping.md", content: "…" },
      requestedPermissions: {
        sandbox: "workspace-write",
        paths: ["~/tea/steeping.md"],
        memoryWrite: true,
      },
    }),
  },
  tool("t3", "write_file", "failed"),
  assistant("a3", code),
  {
    ...base,
    kind: "ingest",
    id: "i1",
    origin: "upload",
    title: "tea.md",
    jobId: null,
    sources: [{ sourceId: "s1", title: "tea.md" }],
    duplicates: [],
    rejected: [],
    note: "把这份笔记记下来",
    attachments: [],
  },
  user("u3", "What did I buy in Hangzhou?"),
  tool("t4", "recall", "cancelled"),
  {
    ...base,
    kind: "notice",
    id: "n1",
    tone: "interrupted",
    text: "Stopped",
    textCode: { code: "aborted" },
  },
  user("u4", "再试一次"),
  {
    ...base,
    kind: "notice",
    id: "n2",
    tone: "failed",
    text: "模型服务暂时繁忙，请稍后重试。",
    failure: { kind: "busy", partial: false, details: '{"error":{"type":"overloaded"}}' },
  },
].map((item) => TranscriptItem.parse(item));

/** One that waits for the user. */
export const pendingApproval = TranscriptItem.parse({
  ...base,
  kind: "approval",
  id: "p2",
  status: "pending",
  request: request("r2", {
    title: "Run npm test",
    name: "run_command",
    description: "Run the tests of the tea project",
    input: { command: "npm test -- --run", cwd: "~/tea" },
    requestedPermissions: {
      sandbox: "full-access",
      paths: ["/var/log/tea.log"],
      memoryWrite: false,
    },
  }),
});

/**
 * Must return exactly ten items, here a question, seven reads, a recall and an answer, since
 * longTranscript divides its count by ten. A count of 25 makes three turns and cuts the third
 * after five items. Odd turns end with the cited answer, even ones with the code. Padding turns 12
 * into 000012, so ids sort as text in the order of the turns.
 */
function sampleTurn(index: number) {
  const id = String(index).padStart(6, "0");
  return [
    user(`u${id}`, `Question ${index}: how long does it steep?`),
    ...Array.from({ length: 7 }, (_, call) => tool(`t${id}-${call}`, "read_file", "done")),
    tool(`t${id}-r`, "recall", "done", { output: JSON.stringify(recalled) }),
    assistant(`a${id}`, index % 2 ? answer : code),
  ];
}

/** A long chat: turns with a question, calls of tools and an answer. */
export const longTranscript = (count: number) =>
  Array.from({ length: Math.ceil(count / 10) }, (_, index) => sampleTurn(index))
    .flat()
    .slice(0, count) as Item[];

/**
 * The blank line keeps the last paragraph of one text and the first of the other apart in
 * Markdown.
 */
export const sampleAnswer = `${answer}\n\n${code}`;

/**
 * Gives 200 lines numbered 0 to 49 four times over, so each line has three exact repeats. As the
 * word is part of each line, the old and new text of an edit share none.
 */
const lines = (word: string) =>
  Array.from({ length: 200 }, (_, line) => `${word} ${line % 50}`).join("\n");

/** The work of one long turn: 100 edits and 30 recalls. */
export const heavyTurn = [
  user("heavy", "Go through all my notes"),
  ...Array.from({ length: 100 }, (_, call) =>
    tool(`edit-${call}`, "edit", "done", {
      input: { path: `note-${call}.md`, oldText: lines("tea"), newText: lines("coffee") },
    }),
  ),
  ...Array.from({ length: 30 }, (_, call) =>
    tool(`recall-${call}`, "recall", "done", {
      output: JSON.stringify({ hits: Array(20).fill(recalled.hits).flat() }, null, 2),
    }),
  ),
];
