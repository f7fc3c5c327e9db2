import { Files } from "lucide-react";
import { useTranslation } from "react-i18next";
import type { TranscriptItem } from "#harness";
import { canReveal, reveal, tallyOutputs, uniqueOutputs } from "#window/chats";
import { revealLabel } from "#window/lib";
import { useTranscriptContext } from "../transcript/context.ts";
import { LineButton, SaveButton } from "./state-line.tsx";

/** Sums up the files of a finished run. */
export function OutputBar({ run }: { run: readonly TranscriptItem[] }) {
  const { t } = useTranslation("agent");
  const { sessionId, folder, savedOutputs, onSaveOutputs } = useTranscriptContext();
  const outputs = uniqueOutputs(run, folder);
  if (!outputs.length) return null;
  const { created, edited, reported } = tallyOutputs(outputs);
  const summary = [
    t("fileCard.barFiles", { count: outputs.length }),
    created && t("fileCard.barCreated", { count: created }),
    edited && t("fileCard.barEdited", { count: edited }),
    reported && t("fileCard.barReported", { count: reported }),
  ];
  const unsaved = outputs.filter(({ inside, path }) => inside && !savedOutputs.get(path)?.length);
  const shown = outputs.find(({ abs }) => canReveal(abs, folder.cwd));
  return (
    <div className="flex flex-wrap items-center gap-x-3 gap-y-1 rounded-card bg-ink/5 px-3 py-2 text-[11.5px] text-paper">
      <span className="mr-auto flex items-center gap-2">
        <Files size={13} aria-hidden className="shrink-0 text-hint" />
        {summary.filter(Boolean).join(" · ")}
      </span>
      <span className="flex gap-3 empty:hidden">
        {unsaved.length > 0 && (
          <SaveButton onSave={() => onSaveOutputs(sessionId, unsaved)}>
            {t("fileCard.saveAll")}
          </SaveButton>
        )}
        {shown && <LineButton onClick={() => reveal(shown.abs)}>{revealLabel()}</LineButton>}
      </span>
    </div>
  );
}
