import { z } from "zod";
import { RecallPurpose, SpeakerRole } from "#vocabulary";
import { id, type MemoryToolContract } from "./contract.ts";
import {
  EventHit,
  MemoryHit,
  NodeHit,
  RecallFilters,
  RecallFormat,
  RecallMeta,
  RecallScope,
  RelatedNode,
} from "./views.ts";

const purpose = z
  .enum(RecallPurpose)
  .default("background")
  .describe("读取的用途，决定哪些记录可以返回；含义与 recall 相同。");

const includeCurrentSession = z
  .boolean()
  .default(false)
  .describe("是否包括本次会话自己存入的内容，默认不包括。");

export const recall = {
  name: "recall",
  title: "检索记忆",
  description: `检索这位用户的个人记忆库。用户知道什么、说过什么、经历过什么，都从这里查起。

scope 决定查哪里：
- all（默认）：图谱节点、原文切片和时间线事件一起查。
- assets：只查图谱节点。
- verbatim：只查原文切片，用于必须引用或核对原话的时候。
- events：只查时间线。

purpose 决定哪些记录可以返回：
- background（默认）：为回答提供背景；别人的观点会标明是资料，或是某人的看法。
- user_view：只返回用户自己的观点。
- source_lookup：查找记录本身；候选、未核实和已过期的内容也会返回，并标明状态。
- history：连同争议的经过一起返回。
查用户保存的资料、方案或策略文件用 source_lookup；问题里有“我的”两个字，不是改用 user_view 的理由。

读结果：
- 每条命中都带 claims（谁在哪份材料里说了什么）和证据 id，原文可用 get_chunk 读取。
- 观点的文字只说它讲的是什么，用户赞成还是反对看 stance。undecided 常常只是没记下态度，不要说成用户还没想好。
- 用户的想法会变。前后的说法不一致时，对照 validFrom、原文里的日期和 meta.notes 里各份记录的存入时间，以较新的为准，并说明以前是怎么说的。
- 约好的日期会改，待办会做完，而较早的记录不会变。把还没到的日期或没做完的事告诉用户之前，要用那件事的名称、不带时间范围查过；只算用户这次提问以后查的，两三件事可以合成一次查。
- 节点的说法带有 validTo，是后来改了。但人、组织和事物有很多条说法，更正未必涉及每一条：和更正不矛盾的仍然可用。事件的 validTo 只是它结束的时间。
- user_view 为空且 meta 里列出规则 not_user_stance，只说明没有找到用户的明确表态：要找材料就改用 source_lookup 或 background 再查，不要说库里没有记录。
- 规则里有 current_session，说明有内容是本次会话存入的：需要时把 includeCurrentSession 设为 true 再查。
- meta.status 为 empty 而范围内还有未整理完的记录时，要告诉用户“有些材料还没整理”，不能说材料里没有答案。
- 因缺少权限或授权被拒绝时，不要换一个 purpose 绕过去。
- format 为 context 时，另外返回按归属分组、可以直接引用的背景文字，每条都带 [[ev:证据id]] 标记。`,
  input: z.object({
    query: id.describe(
      "简短明确的自然语言问题，或一到三个关键词（每个至少两个字）；保留实体名、专有名词和关键条件。关键词检索和本地语义检索同时进行；semanticStatus 为 indexing 或 unavailable 时语义索引不完整，查不到不能说明没有。",
    ),
    scope: z.enum(RecallScope).default("all"),
    purpose: z.enum(RecallPurpose).default("background"),
    filters: RecallFilters.optional().describe(
      "按记录、领域、项目、说话人和时间范围筛选。说话人指话是谁说的，不是提到了谁；要查关于某人的内容，把名字写进 query。问某段时间（例如去年夏天、三月）里发生了什么、有什么到期，用 occurredFrom 和 occurredTo 给出这段时间，只写进 query 查不到；这段时间里的其他事件也会排在后面返回。meta.notes 写明是哪些，以及任务的到期日和是否完成。要列出一份记录里有日期的事件，用 sourceIds 加一段很宽的时间。",
    ),
    limit: z.int().min(1).max(50).default(8).describe("最多返回几条命中。"),
    budgetChars: z
      .int()
      .min(200)
      .max(60_000)
      .optional()
      .describe("返回文字的字数上限；超出时命中会被截短，meta.status 为 truncated。"),
    format: z.enum(RecallFormat).default("hits"),
    includeCurrentSession,
  }),
  output: z.object({
    query: z.string(),
    count: z.int(),
    meta: RecallMeta,
    /** Only with the format "context"; its first line sums up the coverage. */
    context: z.string().nullable(),
    /** Last, since an answer that is too long for a model loses its end. */
    hits: z.array(MemoryHit),
  }),
  access: "read",
  shows: "hits",
} as const satisfies MemoryToolContract;

export const get_node = {
  name: "get_node",
  title: "读取节点与关系",
  description:
    "读取一个图谱节点的全部内容：每一条有效的说法及其来源、归属、立场和证据，以及当前有效的一跳关系。适合回答两件事之间有什么联系、还有什么相关、某句话到底是谁说的。节点 id 来自 recall 的节点命中。",
  input: z.object({
    nodeId: id,
    purpose,
    includeCurrentSession,
    limit: z.int().min(1).max(50).default(20).describe("最多返回几条关系。"),
  }),
  output: z.object({
    found: z.boolean(),
    node: NodeHit.nullable(),
    related: z.array(RelatedNode),
  }),
  access: "read",
  shows: "node",
} as const satisfies MemoryToolContract;

export const get_chunk = {
  name: "get_chunk",
  title: "读取切片原文",
  description:
    "按 id 读取一个切片的完整原文。recall 的切片命中已经带有原文，不必再读；这个工具用来查看证据里出现的切片 id，或核对被截短、被概括的段落。受限记忆的证据切片读不到。",
  input: z.object({ chunkId: id }),
  output: z.object({
    found: z.boolean(),
    chunkId: z.string(),
    content: z.string().nullable(),
    sourceId: z.string().nullable(),
    sourceTitle: z.string().nullable(),
    contentVersion: z.int().nullable(),
    speakerRole: z.enum(SpeakerRole).nullable(),
  }),
  access: "read",
  shows: "chunk",
} as const satisfies MemoryToolContract;

export const get_event = {
  name: "get_event",
  title: "读取记忆事件",
  description: "读取时间线上的一个事件，连同它的全部说法和证据。事件 id 来自 recall 的事件命中。",
  input: z.object({ eventId: id, purpose, includeCurrentSession }),
  output: z.object({ found: z.boolean(), event: EventHit.nullable() }),
  access: "read",
  shows: "event",
} as const satisfies MemoryToolContract;

export const list_domains = {
  name: "list_domains",
  title: "列出认知领域",
  description:
    "列出用户认知地图上的领域和每个领域的节点数。用来了解用户在哪些方面有积累，或在检索前先确定领域。",
  input: z.object({}),
  output: z.object({ domains: z.array(z.object({ name: z.string(), count: z.int() })) }),
  access: "read",
  shows: null,
} as const satisfies MemoryToolContract;
