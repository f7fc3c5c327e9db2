import { useTranslation } from "react-i18next";
import type { SourceDetail } from "#api";
import { useSourceStatus } from "#window/lib";
import { useEngineText } from "#window/records";
import { classes } from "#window/ui";
import { PageSection } from "./page-section.tsx";
import { recordSteps, type ProcessStep } from "./steps.ts";

const BREATHING = "motion-safe:animate-breathe";

/** The look of a step's dot, and of the line that leads to the next step. */
const LOOKS: Record<ProcessStep["status"], { dot: string; line: string }> = {
  attention: { dot: `bg-error ${BREATHING}`, line: "bg-error/60" },
  failed: { dot: `bg-error ${BREATHING}`, line: "bg-error/60" },
  running: { dot: `bg-warning ${BREATHING}`, line: "bg-success/60" },
  pending: { dot: "border-[1.5px] border-hint", line: "bg-stone-strong" },
  skipped: { dot: "bg-hint", line: "bg-success/60" },
  done: { dot: "bg-success", line: "bg-success/60" },
};

/** The three steps of a record's reading, and the model that reads it. */
export function ProcessSection({ detail }: { detail: SourceDetail }) {
  const { t } = useTranslation("record");
  const engine = useEngineText(useSourceStatus([detail.sourceId]).data?.items[0]?.engine);
  const steps = recordSteps(detail);
  return (
    <PageSection label={t("record.steps")} aside={engine}>
      {steps.length === 0 && <p className="text-[12px] text-hint">{t("record.noSteps")}</p>}
      <ol className="flex overflow-x-auto">
        {steps.map(({ key, label, status, detail: tooltip }) => (
          <li
            key={key}
            title={tooltip || undefined}
            data-status={status}
            className="group min-w-30 not-last:flex-1"
          >
            <div aria-hidden className="flex items-center gap-2 pr-2">
              <span className={classes("size-2.25 rounded-full", LOOKS[status].dot)} />
              <span className={classes("h-px flex-1 group-last:hidden", LOOKS[status].line)} />
            </div>
            <div className={classes("mt-2 text-[12px]", status === "pending" && "text-hint")}>
              {t(`record.stepLabel.${label}`)}
            </div>
          </li>
        ))}
      </ol>
    </PageSection>
  );
}
