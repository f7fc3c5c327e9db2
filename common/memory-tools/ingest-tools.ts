/*
 * Declares the contracts for saving material, following its processing and registering files a
 * task produced. Ids link the first two: `ingest_memory` answers a batch of attachments at once
 * with a `jobId`, which `get_ingest_status` takes to list the runs, while its other answers name a
 * record and mostly a run. Small schemas at the top are shared between the input and the answer
 * variants.
 */
import { z } from "zod";
import { MemoryOrigin } from "#vocabulary";
import { id, type MemoryToolContract } from "./contract.ts";
import { IngestRunView } from "./views.ts";

/**
 * An empty anchor would match at every position, so at least one character is required; leaving it
 * out is how a side stays uncut. `describe` returns a new schema, so both anchors share these
 * limits but keep separate texts.
 */
const anchor = z.string().min(1).max(160).optional();

/** A passage of one of the user's own messages, named instead of repeated. */
export const IngestTextSource = z.object({
  messageId: id.describe("用户消息后面的引用标记里给出的消息 id；只能是本次会话的用户消息。"),
  startAnchor: anchor.describe(
    "正文开头的一小段原文，逐字复制且只出现一次，用来略去前面的交代。从正文的第一个词开始，包括行首的 # 等符号；同一行里前面有交代时，可以从行中间开始。不填则从消息开头算起。",
  ),
  endAnchor: anchor.describe(
    "正文结尾的一小段原文，逐字复制且只出现一次，它本身算在正文内，用来略去后面的交代。必须是正文最后一行的完整结尾，包括末尾的标点，不能在行中间截断。不填则到用户文字的末尾。",
  ),
});
export type IngestTextSource = z.infer<typeof IngestTextSource>;

/**
 * `max` refuses a longer string instead of shortening it, so an excerpt must be cut to 61
 * characters before the answer is validated.
 */
const cut = z.string().max(61).optional();

/** Instructions around the text that were left out: the authority on what was saved. */
const trimmed = z.object({ head: cut, tail: cut }).optional();

/**
 * Accepted files extend this with a `runId`; duplicates use it as it is and carry no run.
 */
const saved = z.object({
  sourceId: z.string(),
  title: z.string().nullable(),
  filename: z.string(),
});

/**
 * `source`, `text` and `attachments` are each optional in the schema, so the rule to pass exactly
 * one stands only in the description. An empty attachment list is refused, while an absent one
 * passes; an entry such as { path: "/a/b.pdf", size: 3 } passes too and keeps `size`. Callers must
 * branch on `status` before reading other fields: one "queued" answer can hold accepted, duplicate
 * and rejected files together, and "failed" may have neither record nor run.
 */
export const ingest_memory = {
  name: "ingest_memory",
  title: "写入记忆",
  description: `把内容存入用户的记忆库并整理成记忆。只有用户明确说要记下来、存起来时才用。

source、text、attachments 三选一：
- source（首选）：用户粘贴或口述的材料。只传消息 id，由程序从消息记录里取原文，你不用把原文再输出一遍。消息里带着“把下面的内容存一下”之类的交代时，用 startAnchor 指出正文从哪里开始；正文后面还有交代时，用 endAnchor 指出在哪里结束。交代里说到内容是谁的、关于什么的（“请记住小宇的尺码：”），就也是正文，不能略去。两个锚点都是简短的逐字原文；锚点没匹配上就改锚点，不要为了绕开它而改写正文。
- attachments：用户发来的文件。程序自己读取并解析每个文件，整批作为一个整理任务，立即返回 jobId，不用等待。不要自己读出文件内容再当作 text 传入，那样会丢掉文件和文件名。
- text：用户明确要求你写出或改写的内容，或者没有引用标记的文字。来源由程序判定：能在本次会话的用户消息里找到的算用户发送，否则算模型所写。整理完才返回。

每份材料只存一次：用 source 或 attachments 存过的，不要再把它的摘要、要点或改写作为 text 存一遍，除非用户明确要求连摘要一起存。长材料一次整份引用。标题和内容都相同的会被认作重复。进度用 get_ingest_status 查，按任务、运行或记录的 id 都可以。`,
  input: z.object({
    source: IngestTextSource.optional(),
    text: id.optional().describe("要保存的新写或改写的文字；有引用标记的用户文字改用 source。"),
    attachments: z
      .array(z.union([id, z.looseObject({ path: id })]))
      .min(1)
      .optional()
      .describe(
        "附件列表里的绝对路径，直接写成字符串即可。同一个文件只传一个路径：原文件，或已抽成文本的副本。",
      ),
    title: z
      .string()
      .optional()
      .describe(
        "用于 source 和 text。没有把握就不填，由整理流程生成；不要用附件的文件名。附件的标题就是文件名。",
      ),
    note: z
      .string()
      .optional()
      .describe("只用于 attachments：用一句话写下用户对这批文件的说明，只显示在整理卡片上。"),
    claimedOrigin: z
      .enum(["user", "model"])
      .optional()
      .describe("只用于 text：你认为这段文字出自谁。只是线索，由程序核实。"),
  }),
  output: z.discriminatedUnion("status", [
    z.object({
      status: z.literal("queued"),
      jobId: z.string(),
      accepted: z.array(saved.extend({ runId: z.string() })),
      duplicates: z.array(saved),
      rejected: z.array(z.object({ filename: z.string(), reason: z.string() })),
    }),
    z.object({
      status: z.literal("done"),
      sourceId: z.string(),
      runId: z.string(),
      origin: z.enum(MemoryOrigin),
      knowledge: z.int(),
      cognition: z.int(),
      entity: z.int(),
      memories: z.int(),
      dictionaryPending: z.int(),
      trimmed,
    }),
    z.object({
      status: z.literal("waiting"),
      sourceId: z.string(),
      runId: z.string(),
      origin: z.enum(MemoryOrigin),
      trimmed,
    }),
    z.object({
      status: z.literal("duplicate"),
      sourceId: z.string(),
      title: z.string().nullable(),
      trimmed,
    }),
    z.object({
      status: z.literal("failed"),
      sourceId: z.string().nullable(),
      runId: z.string().nullable(),
      error: z.string(),
      trimmed,
    }),
  ]),
  access: "write",
} as const satisfies MemoryToolContract;

/**
 * The answer is a list because one job or record can have several runs. All three ids are
 * optional, so an empty input also passes the schema.
 */
export const get_ingest_status = {
  name: "get_ingest_status",
  title: "查整理进度",
  description:
    "查询记录、运行或整理任务的进度。状态有 queued（排队）、waiting（等待模型）、running（整理中）、done（完成）、failed（失败）、cancelled（已取消）和 interrupted（中断）。任务 id 和运行 id 由 ingest_memory 返回，记录 id 来自 recall 的命中。",
  input: z.object({
    jobId: z
      .string()
      .optional()
      .describe("以附件方式保存时返回的整理任务；列出这一批每条记录的运行。"),
    runId: z.string().optional().describe("只查这一次运行。"),
    sourceId: z.string().optional().describe("列出这条记录的全部运行。"),
  }),
  output: z.object({ runs: z.array(IngestRunView) }),
  access: "read",
  shows: null,
} as const satisfies MemoryToolContract;

/** Touches no library data, so every agent may call it. */
export const report_output = {
  name: "report_output",
  title: "登记产出文件",
  description:
    "把这次任务用命令行或脚本为用户生成的文件（文档、图片、数据等）登记为产出。登记后用户能在对话里看到它、预览它，并可以存入记忆。用自带的写入或编辑工具写出的文件会自动算作产出，不必登记，除非要补充标题和说明。",
  input: z.object({
    path: id.describe("文件路径；相对路径以工作文件夹为准。"),
    title: z.string().optional().describe("显示的标题；不填则用文件名。"),
    note: z.string().optional().describe("用一句话告诉用户这个文件是什么。"),
  }),
  output: z.object({ recorded: z.literal(true), path: z.string() }),
  access: "read",
  shows: null,
} as const satisfies MemoryToolContract;
