import type { ToolItem } from "#harness";
import type { Verdict } from "#window/chats";

const tones = {
  pending: "motion-safe:animate-breathe bg-warning",
  ok: "bg-success",
  no: "bg-error",
  neutral: "bg-stone-strong",
};

export const TOOL_TONES = {
  running: "pending",
  awaiting_approval: "pending",
  done: "ok",
  failed: "no",
  cancelled: "neutral",
  unknown: "neutral",
} as const satisfies Record<ToolItem["status"], keyof typeof tones>;

/** How a step of the agent stands, at a glance. */
export function StatusDot({ tone }: { tone: Verdict["tone"] | "neutral" }) {
  return <span aria-hidden className={`size-1.5 shrink-0 rounded-full ${tones[tone]}`} />;
}

/** The frame that all folded steps share. */
export const ROW_BOX =
  "w-1/2 max-w-200 min-w-[min(520px,100%)] rounded-card border border-stone text-[12px]";
