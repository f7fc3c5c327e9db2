// What the sample's model says in a chat.
import type { MemoryToolOutput } from "#memory-tools";
import { parseObject } from "#text";
import type { Answer, VendorRequest } from "../stand-in-vendor.ts";

/**
 * The hits are told apart by `type`: `citing` treats "chunk" and "node" by name and takes the
 * others by their title.
 */
type Hit = MemoryToolOutput<"recall">["hits"][number];

/** A message that begins so is saved, without this line. */
export const REMEMBER = "Please remember this:\n";

/** The first messages of the sample's three chats, and of one that only the tour begins. */
export const QUESTIONS = {
  cited: "Why did I sell wholesale to Priya in London?",
  files: "Write a packing checklist and a price list for the London order.",
  waiting: "把“摊位费”那条记忆改成每天 180 元",
  command: "Please log today's firing.",
};

/**
 * The edit in `WRITING` looks for "Wrap each cup in tissue", so that line must stay here word for
 * word.
 */
const CHECKLIST = `# Packing checklist

- [ ] Check 120 cups for cracks
- [ ] Wrap each cup in tissue
- [ ] Add a card with the maker's name
- [ ] Book the freight
`;
const PRICES = "Item,Wholesale,Retail\nCeladon cup,£14,£26\nTeapot,£48,£90\nPitcher,£22,£42\n";

/** The user's latest message, and what the tools have said since. */
type Turn = { question: string; messageId: string | undefined; outputs: string[] };

/** Each step answers one request of the turn. */
type Steps = ((turn: Turn) => Answer)[];

const SAVING: Steps = [
  ({ question, messageId }) => {
    // The anchor is the first 30 characters behind the opening line. `REMEMBER` is 22 characters
    // long, so the slice runs from 22 up to 52; a shorter message gives what it has.
    const startAnchor = question.slice(REMEMBER.length, REMEMBER.length + 30);
    return { call: "ingest_memory", args: { source: { messageId, startAnchor } } };
  },
  () => "Saved.",
];

/**
 * The recall's output is the only one of this turn, hence `outputs[0]` in the second step.
 */
const CITING: Steps = [
  ({ question }) => [
    { thinking: "This is about the user's own life, so the memory comes first." },
    { call: "recall", args: { query: keywordsOf(question), limit: 12 } },
  ],
  ({ question, outputs }) => citing(question, hitsIn(outputs[0]!)),
];

const WRITING: Steps = [
  () => [
    "I'll write both into the working folder.",
    { call: "write", args: { path: "packing-checklist.md", content: CHECKLIST } },
  ],
  () => ({ call: "write", args: { path: "price-list.csv", content: PRICES } }),
  () => {
    // Works on the file that the first step wrote, so the steps can't change places.
    const change = { oldText: "Wrap each cup in tissue", newText: "Set each cup in moulded pulp" };
    return { call: "edit", args: { path: "packing-checklist.md", ...change } };
  },
  () =>
    "Both are ready: `packing-checklist.md` and `price-list.csv`. The checklist uses **moulded pulp**, which broke the fewest cups.",
];

const COMMAND = `cd ~/studio &&
  python -m kiln_logger --port /dev/ttyUSB0 --every 60 \\
    --out "烧成记录/firing 15, celadon cups for London.csv"
`;
const REASONS = `The logger reads the kiln's controller, which is outside of the working folder:
- it opens the serial port;
- it writes one line a minute;
- it ends by itself when the kiln is cold;
- it changes nothing else;
- and it needs no network.`;

const COMMANDING: Steps = [
  () => {
    // The command reaches outside of the working folder, so the call asks for wider rights and
    // gives its reasons along with it.
    const escalation = { sandbox_permissions: "full-access", justification: REASONS };
    return { call: "bash", args: { command: COMMAND, ...escalation } };
  },
  () => "The log has begun.",
];

/**
 * Recall first, then the change, then a word on how it went. `outputs[0]` is the recall's and
 * `outputs[1]` the update's, so the last step says that it is done only if the tool reported
 * `applied`.
 */
const CORRECTING: Steps = [
  () => ({ call: "recall", args: { query: "摊位费", scope: "assets" } }),
  ({ question, outputs }) => {
    // The first hit is taken for the one meant. If there is none, the id is undefined and the call
    // goes out without a node.
    const nodeId = hitsIn(outputs[0]!)[0]?.id;
    const patch = { name: "摊位费 180 元", description: "运河手作市集的摊位费是每天 180 元。" };
    const args = { nodeId, operation: "correct", reason: question, patch };
    return ["找到了这条记忆，现在写的是每天 150 元。", { call: "update_asset", args }];
  },
  ({ outputs }) => (parseObject(outputs[1]!)?.["applied"] ? "改好了。" : "没有改动。"),
];

/**
 * Keeps no state: the number of tool outputs since the question is the index of the step. In
 * `WRITING`, 0 gives the first file, 1 the second, 2 the edit and 3 the closing words. A step may
 * therefore make no more than one call, or the next would be skipped. Past the end, the last step
 * is repeated.
 */
export function chatAnswer(request: VendorRequest): Answer {
  const turn = turnOf(request);
  const steps = stepsFor(turn.question);
  return (steps[turn.outputs.length] ?? steps.at(-1)!)(turn);
}

/**
 * A message to save is known by how it begins, the three tasks by their whole text. Any other
 * question is answered from memory.
 */
function stepsFor(question: string): Steps {
  if (question.startsWith(REMEMBER)) return SAVING;
  if (question === QUESTIONS.files) return WRITING;
  if (question === QUESTIONS.command) return COMMANDING;
  return question === QUESTIONS.waiting ? CORRECTING : CITING;
}

/**
 * Only the latest turn counts: the search starts from the end, and tool outputs before that user
 * message are left out. Without a user message it throws.
 */
export function turnOf({ body }: VendorRequest): Turn {
  const messages = body.messages as { role: string; content: string | { text?: string }[] }[];
  // One text for each message, also when it is empty, so that an index means the same in both
  // lists.
  const texts = messages.map(({ content }) =>
    Array.isArray(content) ? (content[0]?.text ?? "") : content,
  );
  const asked = messages.findLastIndex(({ role }) => role === "user");
  // Parts what the user wrote from the note appended to it. A text "Hi", two line breaks and a
  // note with `messageId=m1;` give the question "Hi" and the id "m1". Without the note the id is
  // undefined.
  const [question = "", marker = ""] = texts[asked]!.split("\n\n[用户原文引用:");
  return {
    question,
    messageId: /messageId=([^;]+)/.exec(marker)?.[1],
    outputs: texts.filter((_, index) => index > asked && messages[index]!.role === "tool"),
  };
}

/** The recall tool asks for a few keywords: the longest words will do. */
function keywordsOf(question: string): string {
  // Words are runs of letters and digits, so Chinese without spaces stays in one piece. A text
  // with neither is used whole. The sample's first question gives "wholesale London Priya".
  const words = question.match(/[\p{L}\p{N}]+/gu) ?? [question];
  return words
    .toSorted((a, b) => b.length - a.length)
    .slice(0, 3)
    .join(" ");
}

export function hitsIn(output: string): Hit[] {
  // Output that can't be parsed or has no hits counts as an empty list, so the caller can still
  // answer.
  return (parseObject(output)?.["hits"] ?? []) as Hit[];
}

function citing(question: string, hits: Hit[]): string {
  // A single Chinese character in the question is enough to make the whole answer Chinese.
  const isChinese = /\p{Script=Han}/u.test(question);
  const points = hits.flatMap((hit) => {
    // Without evidence there is nothing to cite, so such a hit makes no point; nor does a raw
    // chunk.
    if (hit.type === "chunk" || !hit.evidence[0]) return [];
    const said =
      hit.type === "node" ? `**${hit.name}**: ${hit.description.split("\n")[0]}` : hit.title;
    const stance =
      hit.stance === "opposed" ? (isChinese ? "（你反对）" : " You were against it.") : "";
    return `- ${said}${stance} [[ev:${hit.evidence[0].evidenceId}]]`;
  });
  // Asked of the points and not of the hits, since all hits may have been passed over.
  if (points.length === 0)
    return isChinese ? "记忆里没有找到相关的内容。" : "I found nothing about that in your memory.";
  const opening = isChinese ? "记忆里有这些：" : "This is what your memory holds:";
  // The recall asks for up to 12 hits, but six points at most are told, in the order they came.
  return `${opening}\n\n${points.slice(0, 6).join("\n")}`;
}
