import { z } from "zod";
import { id, type MemoryToolContract } from "./contract.ts";
import { userWords } from "./manage-tools.ts";

const evidenceIds = z.array(id).min(1).max(12);

export const report_memory_discovery = {
  name: "report_memory_discovery",
  title: "提出记忆关联",
  description:
    "提出两条记忆之间的关联。只有同时满足这些条件才调用：两条记忆之间还没有关联；你在本轮确实读过它们和它们的证据；两者共同支撑你即将给出的回答。最终回答必须逐字包含 answerQuote，用 [[ev:证据id]] 标记至少各引用两边一次，并说明两边各自的作用。同时出现、内容相似或出自同一个文件都不算发现。回答完成后，程序会核对实际读过的内容和回答本身；通过核对的提议会成为一条标明由系统推断的无方向关联，不会询问用户。",
  input: z.object({
    fromNodeId: id,
    toNodeId: id,
    relation: z.enum(["supports", "contradicts", "related_to"]),
    reason: id.max(1200).describe("为什么这两条记忆有关联。"),
    confidence: z.number().min(0).max(1),
    answerQuote: id.max(1500).describe("会逐字出现在最终回答里的一段话。"),
    fromEvidenceIds: evidenceIds.describe("工具返回过的、属于 fromNodeId 的证据。"),
    toEvidenceIds: evidenceIds.describe("工具返回过的、属于 toNodeId 的证据。"),
  }),
  output: z.object({ staged: z.boolean() }),
  access: "write",
} as const satisfies MemoryToolContract;

export const report_memory_signal = {
  name: "report_memory_signal",
  title: "记录认知行为依据",
  description:
    "为用户的一个观点记录行为依据。只记录用户在本轮真实作出、指向明确的讨论、执行、正面引用或反对，并且你已经读过这个观点和它的证据。顺带提到、打开看过或你自己的建议都不算认同。系统会长期积累这些依据，谨慎判断这个观点是否已经成为用户自己的；不要为此询问用户的态度。身份、读取记录和时间由程序核对。",
  input: z.object({
    nodeId: id,
    kind: z
      .enum(["discussion", "execution", "positive_reference", "opposition"])
      .describe(
        "discussion：讨论；execution：照着做了；positive_reference：正面引用；opposition：反对。",
      ),
    ...userWords,
    evidenceIds: evidenceIds.describe("工具返回过的、属于这个观点的证据。"),
  }),
  output: z.object({
    recorded: z.boolean(),
    promoted: z.boolean(),
    nodeId: z.string().nullable(),
    reason: z.string(),
  }),
  access: "write",
} as const satisfies MemoryToolContract;
