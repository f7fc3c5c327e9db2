import { defineMessages } from "#language";

export const codexText = defineMessages(
  {
    modes: {
      "read-only": { label: "只读", description: "沙箱只读,写文件与命令都要审批" },
      auto: { label: "默认", description: "工作区可写,越界的操作问你" },
      "full-access": { label: "全权", description: "不问、不限目录与网络(小心)" },
    },
    effort: {
      none: "无",
      minimal: "最低",
      low: "低",
      medium: "中",
      high: "高",
      xhigh: "极高",
      max: "最大",
      ultra: "极限",
    },
    mcpTitle: (server: string, tool: string) => `允许 ${server} 跑工具 ${tool}?`,
    command: "执行命令?",
    fileChange: "允许修改文件?",
    notFound: "未找到 codex",
    compactFailed: "codex 压缩失败",
    incompatible: (detail: string) =>
      `本机 Codex 版本与 Kestrilon 不兼容（可能版本过低）。请将 Codex 升级到最新版（npm install -g @openai/codex@latest）后重试。（${detail}）`,
  },
  {
    modes: {
      "read-only": {
        label: "Read-only",
        description: "Read-only sandbox; file writes and commands need approval",
      },
      auto: { label: "Default", description: "Workspace is writable; asks before going beyond it" },
      "full-access": {
        label: "Full access",
        description: "Never asks; no directory or network limits (be careful)",
      },
    },
    effort: {
      none: "None",
      minimal: "Minimal",
      low: "Low",
      medium: "Medium",
      high: "High",
      xhigh: "Extra high",
      max: "Max",
      ultra: "Ultra",
    },
    mcpTitle: (server: string, tool: string) => `Allow ${server} to run tool ${tool}?`,
    command: "Run command?",
    fileChange: "Allow file changes?",
    notFound: "codex not found",
    compactFailed: "codex compaction failed",
    incompatible: (detail: string) =>
      `The installed Codex is not compatible with Kestrilon (it may be outdated). Please update Codex to the latest version (npm install -g @openai/codex@latest) and try again. (${detail})`,
  },
);
