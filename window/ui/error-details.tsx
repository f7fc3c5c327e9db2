import { ChevronRight } from "lucide-react";
import { useMemo, useState } from "react";
import { useTranslation } from "react-i18next";
import { technicalErrorDetails } from "#window/lib";
import { Button } from "./button.tsx";
import { Collapsible, CollapsiblePanel, CollapsibleTrigger } from "./collapsible.tsx";
import { toast } from "./toasts.ts";

function Details({ text }: { text: string }) {
  const { t } = useTranslation(["ui", "common"]);
  const [isCopying, setIsCopying] = useState(false);

  async function copy() {
    setIsCopying(true);
    try {
      await navigator.clipboard.writeText(text);
      toast(t("common:copied"), "success");
    } catch {
      toast(t("errorState.copyFailed"), "error");
    }
    setIsCopying(false);
  }

  return (
    <Collapsible className="w-full text-[11.5px]">
      <CollapsibleTrigger className="group focus-ring inline-flex cursor-pointer items-center gap-1 rounded-sm text-hint hover:text-ink">
        <ChevronRight
          size={12}
          aria-hidden
          className="transition-transform group-data-panel-open:rotate-90"
        />
        {t("errorState.details")}
      </CollapsibleTrigger>
      <CollapsiblePanel>
        <div className="mt-2 rounded-card border border-stone bg-ink/4 p-3 text-left">
          <div className="flex justify-end">
            <Button
              variant="text-ink"
              size="inline"
              className="text-[11px]"
              disabled={isCopying}
              onClick={() => void copy()}
            >
              {t("errorState.copyDetails")}
            </Button>
          </div>
          <pre
            // Long details scroll, by keyboard too.
            tabIndex={0}
            className="focus-ring mt-1 max-h-56 overflow-y-auto font-mono text-[11px] leading-[1.6] wrap-anywhere whitespace-pre-wrap text-paper"
          >
            {text}
          </pre>
        </div>
      </CollapsiblePanel>
    </Collapsible>
  );
}

/** What an error holds, folded away until somebody needs it. */
export function ErrorDetails({ error }: { error: unknown }) {
  const text = useMemo(() => technicalErrorDetails(error), [error]);
  return text ? <Details key={text} text={text} /> : null;
}
