import { defineMessages } from "#language";

/** What the chat tells the user about a compaction. */
export const compactionNotes = defineMessages(
  {
    tooSmall: "内容太少,不用压缩",
    pruned: (count: number) => `裁掉了 ${count} 个大工具输出`,
    failed: (why: string) => `压缩失败:${why}`,
    aborted: "压缩已中止",
    truncated: "压缩失败:摘要超出输出上限,被截断",
    empty: "压缩失败:模型没有输出摘要正文",
  },
  {
    tooSmall: "Too little content to compact",
    pruned: (count: number) => `Trimmed ${count} large tool output${count === 1 ? "" : "s"}`,
    failed: (why: string) => `Compaction failed: ${why}`,
    aborted: "Compaction stopped",
    truncated: "Compaction failed: the summary hit the output limit and was truncated",
    empty: "Compaction failed: the model returned no summary",
  },
);
