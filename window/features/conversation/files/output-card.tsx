import { useTranslation } from "react-i18next";
import type { ToolItem } from "#harness";
import { canReveal, reveal, revealMarks, type OutputFile } from "#window/chats";
import { i18n, outputRef, revealLabel, useSourceStatus, type SourceStatuses } from "#window/lib";
import { classes, FileTypeIcon } from "#window/ui";
import { useTranscriptContext } from "../transcript/context.ts";
import { ROW_BOX, StatusDot, TOOL_TONES } from "../transcript/status-dot.tsx";
import { heldFileState } from "./card-state.ts";
import { Opener } from "./opener.tsx";
import { LineButton, StateLine } from "./state-line.tsx";

const fmtChars = (chars: number) =>
  chars < 1000 ? String(chars) : `${(chars / 1000).toFixed(chars < 10_000 ? 1 : 0)}k`;

function operationWord({ status, op }: OutputFile): string {
  if (status === "done") return i18n.t(`agent:fileCard.op.${op}`);
  if (status === "failed") return i18n.t("agent:fileCard.opFailed");
  if (status === "cancelled" || status === "unknown")
    return i18n.t(`agent:chat.toolStatus.${status}`);
  return i18n.t(`agent:fileCard.opBusy.${op}`);
}

function OutputRow({
  output,
  statuses,
}: {
  output: OutputFile;
  statuses: SourceStatuses | undefined;
}) {
  const { t } = useTranslation("agent");
  const { sessionId, folder, savedOutputs, onOpenFile, onSaveOutputs } = useTranscriptContext();
  const { name, path, abs, inside, op, status, tool, chars, added, removed, title, note } = output;
  const canOpen = inside && op !== "delete";
  const open = (diff: boolean) => () => onOpenFile(outputRef(sessionId, path, diff));
  const sourceIds = savedOutputs.get(path) ?? [];
  const facts = [
    tool,
    operationWord(output),
    chars !== undefined && t("fileCard.chars", { chars: fmtChars(chars) }),
    added !== undefined && `+${added} −${removed}`,
  ];
  return (
    <li className="space-y-0.5 px-3 py-2">
      <div className="flex items-center justify-between gap-2.5" title={abs}>
        <Opener
          onOpen={canOpen ? open(false) : undefined}
          className="flex min-w-0 items-center gap-2 text-[12.5px]"
        >
          <FileTypeIcon size="sm" name={name} />
          <span className="truncate">{revealMarks(title ?? path)}</span>
          {title && (
            <span className="truncate font-mono text-[10.5px] text-hint">{revealMarks(path)}</span>
          )}
        </Opener>
        <StatusDot tone={TOOL_TONES[status]} />
      </div>
      <div className="flex flex-wrap items-center gap-x-2 text-[11px] leading-5 text-hint">
        <span>{facts.filter(Boolean).join(" · ")}</span>
        {canOpen && added !== undefined && status !== "failed" && status !== "cancelled" && (
          <LineButton onClick={open(true)}>{t("fileCard.viewDiff")}</LineButton>
        )}
        {!inside && canReveal(abs, folder.cwd) && (
          <LineButton onClick={() => reveal(abs)}>{revealLabel()}</LineButton>
        )}
        {canOpen && status === "done" && (
          <span className="flex min-w-0 flex-wrap items-center gap-x-2">
            <StateLine
              name={name}
              sourceIds={sourceIds}
              state={heldFileState(sourceIds, statuses)}
              onSave={() => onSaveOutputs(sessionId, [output])}
            />
          </span>
        )}
      </div>
      {note && <p className="wrap-anywhere text-paper">{note}</p>}
    </li>
  );
}

/** The files that one call wrote, in place of its row. */
export function OutputCard({ item, outputs }: { item: ToolItem; outputs: readonly OutputFile[] }) {
  const { savedOutputs } = useTranscriptContext();
  const { data: statuses } = useSourceStatus(
    outputs.flatMap(({ path }) => savedOutputs.get(path) ?? []),
  );
  return (
    <ul
      className={classes(
        ROW_BOX,
        "divide-y divide-stone bg-surface",
        item.status === "failed" && "border-error/45",
      )}
    >
      {outputs.map((output) => (
        <OutputRow key={`${output.op} ${output.abs}`} output={output} statuses={statuses} />
      ))}
    </ul>
  );
}
