import { memo, type ComponentProps } from "react";
import { useTranslation } from "react-i18next";
import type { ToolItem } from "#harness";
import { ROW_BOX, StatusDot } from "./status-dot.tsx";

const tones: Record<ToolItem["status"], ComponentProps<typeof StatusDot>["tone"]> = {
  running: "pending",
  awaiting_approval: "pending",
  done: "ok",
  failed: "no",
  cancelled: "neutral",
  unknown: "neutral",
};

/** One call of a tool, and how it went. */
export const ToolRow = memo(function ToolRow({ item }: { item: ToolItem }) {
  const { t } = useTranslation("agent");
  return (
    <div className={`${ROW_BOX} flex items-center gap-2.5 px-3 py-1.5`}>
      <StatusDot tone={tones[item.status]} />
      <span className="min-w-0 flex-1 truncate font-mono text-[11.5px] text-paper">
        {item.name}
      </span>
      <span className="shrink-0 text-[11px] text-hint">{t(`chat.toolStatus.${item.status}`)}</span>
    </div>
  );
});
