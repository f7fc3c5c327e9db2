import { memo, useState } from "react";
import { useTranslation } from "react-i18next";
import type { ApprovalItem } from "#harness";
import { MarkdownMessage } from "#window/markdown";
import { decisionNote, Json, kindLabel, PermissionList, titleOf, verdictOf } from "#window/chats";
import { classes } from "#window/ui";
import { Chevron } from "./disclosure.tsx";
import { ROW_BOX, StatusDot } from "./status-dot.tsx";

const MASK = "••••••••";

/** What the user answered; a secret stays one. */
function Answers({ item }: { item: ApprovalItem }) {
  const { request, decision } = item;
  const note = decisionNote(item) ?? "—";
  return (request.questions ?? []).map(({ id, question, secret }) => {
    const answers = decision?.answers?.[id]?.join(", ");
    return (
      <div key={id}>
        <p className="text-hint">{question}</p>
        <p className="wrap-anywhere text-ink">{answers ? (secret ? MASK : answers) : note}</p>
      </div>
    );
  });
}

function Details({ item }: { item: ApprovalItem }) {
  const { kind, name, description, requestedPermissions, detail } = item.request;
  const input = detail ?? item.request.input;
  const isQuestion = kind === "question";
  const note = isQuestion ? undefined : decisionNote(item);
  return (
    <div className="space-y-2 px-3 pb-3 text-[12.5px]">
      {isQuestion ? <Answers item={item} /> : description && <p>{description}</p>}
      <PermissionList permissions={requestedPermissions} />
      {!isQuestion && kind !== "plan" && input !== undefined && <Json label={name} value={input} />}
      {note && <p className="wrap-anywhere whitespace-pre-wrap text-hint">{note}</p>}
    </div>
  );
}

/** Shows what the agent asked and what became of it; the answer itself is given in the composer's place. */
export const ApprovalNote = memo(function ApprovalNote({ item }: { item: ApprovalItem }) {
  // Renders again with the language, for the texts of the request.
  useTranslation("model");
  const [isOpen, setIsOpen] = useState(false);
  const { request } = item;
  const { text, tone } = verdictOf(item);
  const isPending = tone === "pending";
  const plan = (isPending || isOpen) && request.plan;
  const head = (
    <>
      <StatusDot tone={tone} />
      <span className="shrink-0 text-hint">{kindLabel(request.kind)}</span>
      <span className="min-w-0 flex-1 truncate text-paper">{titleOf(request)}</span>
      <span className={`shrink-0 text-[11px] ${isPending ? "text-accent" : "text-hint"}`}>
        {text}
      </span>
    </>
  );
  const line = "flex w-full items-center gap-2.5 px-3 py-1.5 text-left";
  return (
    <div
      className={classes(ROW_BOX, isPending && "border-accent/50 bg-accent/6", plan && "w-full")}
    >
      {isPending ? (
        <div className={line}>{head}</div>
      ) : (
        <button
          type="button"
          aria-expanded={isOpen}
          className={`${line} focus-ring cursor-pointer rounded-card hover:bg-ink/4`}
          onClick={() => setIsOpen(!isOpen)}
        >
          {head}
          <Chevron isOpen={isOpen} />
        </button>
      )}
      {plan && (
        <div className="max-h-105 overflow-y-auto px-3 pb-2 text-[13px]">
          <MarkdownMessage text={plan} />
        </div>
      )}
      {!isPending && isOpen && <Details item={item} />}
    </div>
  );
});
