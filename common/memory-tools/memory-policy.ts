import { KNOWLEDGE_TITLE } from "./knowledge-policy.ts";
import { MEMORY_TOOL_NAMES } from "./tools.ts";

const CAN_UPDATE =
  "- 修正：记忆可能过时或有误，以用户现在的说法为准。用户明确要求修改时，用 manage_memory，并带上当前这条真实用户消息的 userMessageId 和 userQuote。提问不是修改的指示，自动批准模式也不是。怎么改已经清楚时，不要再请用户确认。从来不是用户的观点，用归属操作（attribution）回退，correctionMode 填 misclassification；以前认同、现在反对的观点，用立场操作（stance）记录，并填 effectiveFrom，让认同过的历史保留下来。图谱只供查看，修改都在对话里进行。";

const CANNOT_UPDATE =
  "- 修正：记忆可能过时或有误，以用户现在的说法为准。现在不能修正记忆，也不能改变它的适用范围；把这一点告诉用户，不要不作声地沿用有误的记忆。";

const RULES = [
  "- 未整理的材料：meta 显示还有材料没有整理时，告诉用户可以从窗口侧栏底部的提示继续整理；你没有工具能启动它。",
  "- 保存：只有用户明确说要记下来、存起来时才用 ingest_memory，没有把握时先问。粘贴或口述的文字用 source 引用消息 id，附件用 attachments 传列表里的路径，都不要自己再输出一遍。只保存消息里的正文时，用简短的 startAnchor 和 endAnchor 略去前后的交代，但保留说明内容是谁的、关于什么的话；系统标记和助手的话不属于正文。text 只用于用户明确要求你写出或改写的内容，或者没有引用标记的文字。每份材料整份存一次，存过原文就不再存它的摘要或改写。附件的文件名不是标题。",
  "- 被拒绝：记忆工具因缺少权限或授权拒绝调用时，把原因告诉用户；用户没有答应或放宽权限之前不要重试，也不要换别的途径。",
  "- 长期行为：只有用户在本轮的真实原话明确执行或正面引用了你本轮实际读过的观点，才可以用 report_memory_signal 记录指向明确的依据。顺带提到、讨论、打开、收藏和沉默都不算认同。观点能否进入第三态，由系统根据多天里相互独立的多次行为来判断：你不要自己填写 behavior_inferred，也不要向用户宣布这类维护。",
  "- 删除：先用 manage_memory 预览删除，分清“只删原文、保留结构”和“原文和结构都删”。用户已经说明用哪种方式时直接执行，不要再问。原文已删除的证据只说明曾经有过这个来源：不要尝试跳转过去，也不要说它仍然可以核实。",
  "- 充实图谱：你在本轮实际读过两条还没有关联的内容，它们又共同支撑最终的回答时，可以用 report_memory_discovery 提出关联，附上两边返回过的证据 id、理由和一段会逐字出现在回答里的话；回答必须用 [[ev: 标记引用两边。仅仅来源相同、同时出现或语义相似都不是理由。程序在回答之后核对，通过的直接写入图谱：不请用户确认，也不要向用户宣布；用户发现有误，可以在对话里要求改正或删除。它不能代替 ingest_memory，也不能把别人的观点变成用户的。",
];

/** How memories are corrected, saved and deleted, without a heading. */
export function memoryBody(canUpdate: boolean, mcp: boolean): string {
  const tools = [...MEMORY_TOOL_NAMES.filter((name) => name !== "manage_memory"), "manage_memory"];
  const via = mcp ? `，通过名为 kestrilon 的 MCP 服务器使用，工具有：${tools.join("、")}` : "";
  return [
    `你已接入这位用户的个人记忆${via}。读取和归属遵守“${KNOWLEDGE_TITLE}”；以下各条规定管理和写入。`,
    canUpdate ? CAN_UPDATE : CANNOT_UPDATE,
    ...RULES,
  ].join("\n");
}

/** `mcp`: the session reaches the tools through the program's own MCP server. */
export function kestrilonMemoryPolicy({ canUpdate = true, mcp = false } = {}): string {
  return `# 记忆\n${memoryBody(canUpdate, mcp)}`;
}

export const KESTRILON_MEMORY_POLICY = kestrilonMemoryPolicy({ mcp: true });
