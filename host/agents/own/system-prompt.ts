import { release } from "node:os";
import type { Skill } from "#engine";
import {
  KESTRILON_ARBITRATION,
  KESTRILON_ATTACHMENT_POLICY,
  KESTRILON_OUTPUT_POLICY,
  KESTRILON_SKILL_DISCIPLINE,
  kestrilonKnowledgePolicy,
  kestrilonMemoryPolicy,
} from "#memory-tools";
import { isSandboxMode, MODE_DESCRIPTIONS, MODE_LABELS } from "./policy/modes.ts";

interface PromptInput {
  cwd: string;
  modeId: string;
  /** The model's name and, in Chinese, that of its vendor. */
  model: string;
  vendor: string;
  tools: readonly string[];
  skills: readonly Skill[];
  /** Whether files are searched by tools of their own. */
  hasSearch: boolean;
  sandboxEnforced: boolean;
  /** In place of the rules about the memory. */
  preamble?: string | undefined;
}

/**
 * The agent's standing instructions. They hold nothing that changes from day to day or from message to
 * message, so that vendors find the whole prompt in their caches.
 */
export function systemPrompt(input: PromptInput): string {
  const { skills, preamble, modeId } = input;
  const has = (tool: string) => input.tools.includes(tool);
  const knowledge = kestrilonKnowledgePolicy({
    canRecall: has("recall"),
    canSearchWeb: has("web_search"),
    canReadWeb: has("web_fetch"),
    canFetchWithShell: has("bash") && modeId !== "read-only",
  });
  const memory =
    preamble?.trim() ??
    (has("recall") ? kestrilonMemoryPolicy({ canUpdate: has("update_asset") }) : "");
  return [
    knowledge,
    memory,
    has("report_output") ? KESTRILON_OUTPUT_POLICY : "",
    environment(input),
    skills.length > 0 ? skillList(skills) : "",
    ["# 工具使用守则", ...toolRules(has, input)].join("\n"),
    KESTRILON_ATTACHMENT_POLICY,
    KESTRILON_ARBITRATION,
  ]
    .filter(Boolean)
    .join("\n\n");
}

function environment({ cwd, modeId, model, vendor, sandboxEnforced }: PromptInput): string {
  const mode = isSandboxMode(modeId)
    ? `${MODE_LABELS[modeId]}(${MODE_DESCRIPTIONS.zh[modeId]})`
    : modeId;
  const unconfined =
    sandboxEnforced || modeId === "full-access" ? "" : ";本机没有可用沙箱,bash 每次都要用户审批";
  return [
    "# 环境",
    `- 操作系统:${process.platform} ${release()}`,
    `- 工作目录:${cwd}`,
    `- 权限档:${mode}${unconfined}`,
    `- 模型:${model}(${vendor})`,
  ].join("\n");
}

const skillList = (skills: readonly Skill[]) =>
  [
    "# 技能",
    KESTRILON_SKILL_DISCIPLINE,
    ...skills.map(({ name, description }) => `- ${name}:${description}`),
    "需要某个技能时,先用 load_skill 加载它的完整指引,再按指引来做。",
  ].join("\n");

function toolRules(has: (tool: string) => boolean, { tools, hasSearch }: PromptInput): string[] {
  const search = hasSearch ? "找文件用 glob,搜内容用 grep,不要在 bash 里用 find 或 grep。" : "";
  const rules: [applies: boolean, rule: string][] = [
    [
      has("read"),
      "改文件之前先用 read 读它;edit 的 oldText 要与原文逐字一致并且唯一;改动很大时用 write 重写整个文件。",
    ],
    [has("write"), "工作目录(和临时目录)里的文件直接写;写别处要用户审批;只读档不能写文件。"],
    [
      has("bash"),
      `bash 用来查看情况,以及做用户明确要求的事;默认 120 秒超时,更久的任务给出 timeout。${search}`,
    ],
    [
      has("write") || has("bash"),
      "被策略或沙箱拒绝的调用不要绕过;确有需要就原样重试一次,带上 sandbox_permissions 和 justification,由用户审批。用户拒绝了就到此为止,向用户说明原因。",
    ],
    [true, "工具输出太长时会被截断并存成文件;结果里给出了路径,就用 read 分段读。"],
    [true, "工具报错后先看原因,再换做法;不要原样重复同一个调用。"],
    [tools.length === 0, "这次会话没有任何工具:直说读不了文件和记忆,不要假装读过。"],
  ];
  return rules.flatMap(([applies, rule]) => (applies ? `- ${rule}` : []));
}
