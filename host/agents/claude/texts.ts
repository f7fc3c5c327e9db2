import { defineMessages } from "#language";

export const claudeText = defineMessages(
  {
    modes: {
      plan: { label: "计划", description: "只读探索、先出方案,批准后再动手" },
      default: { label: "询问", description: "每种工具第一次用时问你" },
      acceptEdits: { label: "自动改文件", description: "改文件不问,命令等照问" },
      auto: { label: "自动", description: "由模型分类器代你审批" },
      bypassPermissions: { label: "全权", description: "什么都不问(小心)" },
    },
    efforts: { low: "低", medium: "中", high: "高", xhigh: "极高", max: "最大" },
    planTitle: "计划已就绪,开始实现?",
    toolTitle: (tool: string) => `允许 ${tool}?`,
    exited: "claude 进程已退出",
    compactFailed: "压缩失败",
    probeTimeout: (seconds: number) => `claude 没在 ${seconds}s 内回模型列表`,
    endedWith: (subtype: string) => `claude 结束于 ${subtype}`,
    reported: "claude 报告了错误",
    autoUnchecked: "「自动」模式的安全检查在这里不可用,有操作没有执行。请换一种权限模式后再发送。",
  },
  {
    modes: {
      plan: {
        label: "Plan",
        description: "Explore read-only and propose a plan; act after approval",
      },
      default: { label: "Ask", description: "Ask the first time each tool is used" },
      acceptEdits: {
        label: "Auto-edit",
        description: "Edit files without asking; still ask for commands",
      },
      auto: { label: "Auto", description: "A model classifier approves for you" },
      bypassPermissions: { label: "Full access", description: "Never asks (be careful)" },
    },
    efforts: { low: "Low", medium: "Medium", high: "High", xhigh: "Extra high", max: "Max" },
    planTitle: "Plan ready. Start implementing?",
    toolTitle: (tool: string) => `Allow ${tool}?`,
    exited: "The claude process exited",
    compactFailed: "Compaction failed",
    probeTimeout: (seconds: number) => `claude did not return its model list within ${seconds}s`,
    endedWith: (subtype: string) => `claude ended with ${subtype}`,
    reported: "claude reported an error",
    autoUnchecked:
      "Auto mode's safety check is not available here, so some actions did not run. Choose another permission mode and send again.",
  },
);
