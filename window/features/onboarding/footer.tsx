/*
 * Lays out the bar below a step: a way back, one dot per step, and the primary button given by the
 * caller. It holds no state; every move is reported as a page index through onGo.
 */
import type { ReactNode } from "react";
import { useTranslation } from "react-i18next";
import { Button, classes } from "#window/ui";
import { canJumpTo, STEPS, type Flow } from "./flow.ts";

interface FooterProps {
  flow: Flow;
  onGo: (page: number) => void;
  /** The primary button. */
  children: ReactNode;
}

export function Footer({ flow, onGo, children }: FooterProps) {
  const { t } = useTranslation("onboarding", { keyPrefix: "onboarding" });
  // Equal outer columns keep the dots in the middle, even on the first page, where the back button
  // is missing.
  return (
    <footer className="grid h-24 shrink-0 grid-cols-[1fr_auto_1fr] items-center px-10">
      <div>
        {flow.page > 0 && (
          <Button
            data-once
            variant="text"
            className="font-normal"
            onClick={() => onGo(flow.page - 1)}
          >
            {t("prev")}
          </Button>
        )}
      </div>
      <div role="group" aria-label={t("progress")} className="flex">
        {STEPS.map((step, page) => {
          const isCurrent = page === flow.page;
          const dot = (
            <span
              className={classes(
                "block h-1.5 rounded-full transition-all",
                isCurrent ? "w-5 bg-accent" : "w-1.5 bg-ink/20 group-hover:bg-ink/60",
              )}
            />
          );
          // Reached steps other than the current one are buttons, the rest plain dots. On page 1
          // with page 3 visited, 0, 2 and 3 can be clicked, while 1, 4 and 5 cannot.
          return canJumpTo(page, flow) ? (
            <button
              key={step}
              type="button"
              aria-label={t("goToStep", { n: page + 1 })}
              className="focus-ring group cursor-pointer rounded-full p-2.25 [--ring-offset:0px]"
              onClick={() => onGo(page)}
            >
              {dot}
            </button>
          ) : (
            <span key={step} aria-current={isCurrent && "step"} className="p-2.25">
              {dot}
            </span>
          );
        })}
      </div>
      <div className="justify-self-end">{children}</div>
    </footer>
  );
}
