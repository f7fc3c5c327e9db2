import { useState } from "react";
import { useTranslation } from "react-i18next";
import type { ToolItem } from "#harness";
import { Json, shownOutput } from "#window/chats";
import { MarkdownMessage } from "#window/markdown";
import { memoryToolSummary } from "../evidence/memory-summary.ts";
import { useTranscriptContext } from "./context.ts";
import { Chevron } from "./disclosure.tsx";
import { ROW_BOX, StatusDot, TOOL_TONES } from "./status-dot.tsx";
import { toolSummary } from "./tool-summary.ts";

function Details({ item }: { item: ToolItem }) {
  const { input, subagent, output } = item;
  const { t } = useTranslation("agent");
  return (
    <div className="space-y-2 px-3 pb-3">
      <Json label={t("chat.input")} value={input} />
      {subagent?.length ? <p className="text-[11px] text-hint">{t("chat.subagent")}</p> : null}
      {subagent?.map((text, index) => (
        // The texts have no ids, and are only ever added to.
        // oxlint-disable-next-line react/no-array-index-key
        <blockquote key={index} className="border-l-2 border-stone-strong pl-3 text-paper">
          <MarkdownMessage text={text} />
        </blockquote>
      ))}
      {output !== undefined && <Json label={t("chat.output")} value={shownOutput(item)} />}
    </div>
  );
}

/** One call of a tool, and how it went. */
export function ToolRow({ item }: { item: ToolItem }) {
  const { t } = useTranslation("agent");
  const [isOpen, setIsOpen] = useState(false);
  const { cwd } = useTranscriptContext().folder;
  const memory = memoryToolSummary(item);
  const detail = memory?.detail ?? toolSummary(item.input, cwd);
  return (
    <div className={ROW_BOX}>
      <button
        type="button"
        aria-expanded={isOpen}
        title={detail}
        className="focus-ring flex w-full cursor-pointer items-center gap-2.5 rounded-card px-3 py-1.5 text-left hover:bg-ink/4"
        onClick={() => setIsOpen(!isOpen)}
      >
        <StatusDot tone={TOOL_TONES[item.status]} />
        <span
          className={`max-w-3/5 shrink-0 truncate text-paper ${memory ? "" : "font-mono text-[11.5px]"}`}
        >
          {memory?.label ?? item.name}
        </span>
        <span className={`min-w-0 flex-1 truncate ${memory ? "text-paper" : "text-hint"}`}>
          {detail}
        </span>
        <span className="shrink-0 text-[11px] text-hint">
          {t(`chat.toolStatus.${item.status}`)}
        </span>
        <Chevron isOpen={isOpen} />
      </button>
      {isOpen && <Details item={item} />}
    </div>
  );
}
