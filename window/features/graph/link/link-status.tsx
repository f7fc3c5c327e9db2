/*
 * Shows a small pill for the run it is given and keeps no state of its own. While the preview
 * loads it has a fixed text; during the run it shows the progress and a link to the activity page.
 */
import { useTranslation } from "react-i18next";
import { CardLink } from "#window/memory";
import type { GraphLink } from "./graph-link.ts";
import { linkProgressText } from "./link-texts.ts";

/** Says near the stage's top that the graph is being organised. */
export function LinkStatus({
  run,
  onOpenActivity,
}: {
  run: GraphLink;
  onOpenActivity: () => void;
}) {
  const { t } = useTranslation("graph", { keyPrefix: "graph" });
  // `confirm` is left out too, so the pill disappears while the question is open and returns when
  // the run starts.
  if (run.phase !== "preview" && run.phase !== "running") return null;
  const isRunning = run.phase === "running";
  return (
    <div className="absolute inset-x-6 top-15 z-10 mx-auto flex w-fit items-center gap-2.5 rounded-full border border-stone-strong bg-raised px-3.5 py-1.25 text-[11.5px] shadow-raised">
      <span className="size-1.5 shrink-0 rounded-full bg-accent motion-safe:animate-breathe" />
      <span role="status">{isRunning ? linkProgressText(run.percent) : t("previewing")}</span>
      {isRunning && (
        <CardLink className="shrink-0" onClick={() => onOpenActivity()}>
          {t("viewActivity")}
        </CardLink>
      )}
    </div>
  );
}
