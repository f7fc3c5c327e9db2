import { Ellipsis } from "lucide-react";
import { useState } from "react";
import { useTranslation } from "react-i18next";
import type { Snapshot } from "#harness";
import { harness } from "#window/lib";
import { Button, GlassIconButton, Switch, toastError, useDismiss } from "#window/ui";
import { isTextTurn, useDistillSession } from "./use-distill-session.ts";

const HINT = "block text-[11px] leading-4 text-hint";

/** What the chat may read of the memory, and the way to make memories of it. */
export function SessionMenu({ snapshot }: { snapshot: Snapshot }) {
  const { t } = useTranslation("agent");
  const [isOpen, setIsOpen] = useState(false);
  const inside = useDismiss<HTMLDivElement>(isOpen, () => setIsOpen(false));
  const { ask, isPending } = useDistillSession(snapshot);
  const { sessionId, run, transcript } = snapshot;
  const isRunning = run.status === "running";
  return (
    <div ref={inside} className="relative flex">
      <GlassIconButton
        tone={run.softOnlyAllowed ? "accent" : "ink"}
        title={t(run.softOnlyAllowed ? "chat.softOnlyOn" : "chat.more")}
        aria-label={t("chat.more")}
        aria-expanded={isOpen}
        onClick={() => setIsOpen(!isOpen)}
      >
        <Ellipsis size={14} />
      </GlassIconButton>
      {isOpen && (
        <div className="absolute top-full right-0 z-20 mt-2 w-75 rounded-[14px] border border-stone-strong bg-raised p-1.5 text-[12.5px] shadow-raised">
          <Button
            variant="menu"
            size="auto"
            disabled={isRunning || isPending || !transcript.some(isTextTurn)}
            onClick={() => {
              setIsOpen(false);
              void ask();
            }}
          >
            {t("chat.distill")}
            <span className={HINT}>{t(isRunning ? "chat.distillWait" : "chat.distillHint")}</span>
          </Button>
          <hr className="mx-2.5 my-1 border-stone" />
          <div className="space-y-1 px-2.5 py-1.5">
            <label className="flex cursor-pointer items-center justify-between">
              {t("chat.softOnly")}
              <Switch
                size="sm"
                checked={run.softOnlyAllowed}
                onCheckedChange={(allowed) =>
                  void harness.rpc("session/soft-only", { sessionId, allowed }).catch(toastError)
                }
              />
            </label>
            <p className={HINT}>{t("chat.softOnlyHelp")}</p>
          </div>
        </div>
      )}
    </div>
  );
}
