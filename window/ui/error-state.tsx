import { useId, useState } from "react";
import { useTranslation } from "react-i18next";
import { classifyErrorState, explanationOf, readFailedAgain } from "#window/lib";
import { Button } from "./button.tsx";
import { classes } from "./classes.ts";
import { ErrorDetails } from "./error-details.tsx";
import { Mascot } from "./mascot/mascot.tsx";
import { Toaster } from "./toaster.tsx";
import { toast } from "./toasts.ts";

interface ErrorStateProps {
  error: unknown;
  onRetry: () => unknown;
  /** Takes the place of the error's own heading. */
  title?: string;
  /** A whole page, or a place in a list or pane. */
  variant?: "page" | "inline";
  className?: string;
}

/** Stands where content should be: what went wrong, another try, and the details. */
export function ErrorState({
  error,
  onRetry,
  title,
  variant = "page",
  className,
}: ErrorStateProps) {
  const { t } = useTranslation(["ui", "common"]);
  const [isRetrying, setIsRetrying] = useState(false);
  const heading = useId();
  const kind = classifyErrorState(error);
  const isPage = variant === "page";

  async function retry() {
    setIsRetrying(true);
    try {
      await onRetry();
    } catch {
      toast(t("errorState.retryFailed"), "error");
    }
    setIsRetrying(false);
  }

  return (
    <section
      role="alert"
      aria-labelledby={heading}
      className={classes(
        "flex flex-col items-start gap-1",
        isPage && "mx-auto max-w-120 items-center gap-2 text-center",
        className,
      )}
    >
      {isPage && (
        <div aria-hidden>
          <Mascot size={88} variant={kind === "connection" ? "network" : "error"} />
        </div>
      )}
      <h2 id={heading} className={classes("text-[12.5px] font-semibold", isPage && "text-[17px]")}>
        {title ?? t(`errorState.${kind}.title`)}
      </h2>
      <p
        className={classes(
          "text-[11.5px] wrap-anywhere text-hint",
          isPage && "text-[13px] text-balance",
        )}
      >
        {explanationOf(error) ?? t(`errorState.${kind}.description`)}
      </p>
      <Button
        variant="pill"
        size="pill-sm"
        className={isPage ? "my-3" : "my-1.5"}
        disabled={isRetrying}
        aria-busy={isRetrying}
        onClick={() => void retry()}
      >
        {isRetrying ? t("errorState.retrying") : t("common:retry")}
      </Button>
      <ErrorDetails error={error} />
    </section>
  );
}

/** In place of one part of a page that could not be read. Another try reads all that failed with it. */
export function ReadFailure({ error }: { error: unknown }) {
  const { t } = useTranslation("common");
  return (
    <ErrorState variant="inline" title={t("loadFailed")} error={error} onRetry={readFailedAgain} />
  );
}

/** Fills the place of a page that failed; `reset` draws that page again. */
export function AppError({ error, reset }: { error: unknown; reset: () => void }) {
  return (
    <div className="grid h-full place-items-center overflow-y-auto p-8">
      <ErrorState error={error} onRetry={reset} />
      {/* The page that showed the toasts is gone. */}
      <Toaster />
    </div>
  );
}
