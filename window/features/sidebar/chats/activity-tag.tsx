/*
 * Shows a chat's activity as a coloured dot with a translated word. A wait for the user takes
 * precedence over the status, and an idle chat that waits for nothing gets no tag.
 */
import type { ReactNode } from "react";
import { useTranslation } from "react-i18next";
import type { SessionListItem } from "#harness";
import { classes } from "#window/ui";

/**
 * Apart from `waiting`, the keys are status values: `ActivityTag` passes the status straight in as
 * the look, so a new status needs an entry here.
 */
const looks = {
  waiting: { dot: "bg-warning motion-safe:animate-breathe", text: "text-warning" },
  running: { dot: "bg-accent motion-safe:animate-breathe", text: "text-accent" },
  completed: { dot: "bg-success", text: "" },
  failed: { dot: "bg-error", text: "text-error" },
  interrupted: { dot: "bg-stone-strong", text: "" },
};

function Tag({ look, children }: { look: keyof typeof looks; children: ReactNode }) {
  const { dot, text } = looks[look];
  return (
    <span className={classes("flex items-center gap-1.5", text)}>
      <span aria-hidden className={classes("size-1.25 rounded-full", dot)} />
      {children}
    </span>
  );
}

/** What a chat's agent does, or waits for. */
export function ActivityTag({ status, waiting }: SessionListItem["activity"]) {
  const { t } = useTranslation("agent");
  if (waiting) {
    // Any kind of wait other than a question or a plan is worded as an approval.
    const asked = waiting === "question" || waiting === "plan" ? waiting : "approval";
    return <Tag look="waiting">{t(`sessionList.waiting.${asked}`)}</Tag>;
  }
  return status === "idle" ? null : <Tag look={status}>{t(`sessionList.activity.${status}`)}</Tag>;
}
