/*
 * Shows the running version and, beside it, the outcome of the update check. UpdateRow reduces the
 * query to one phase; when an update is available, UpdateButton takes over and leads through
 * download, restart and retry. Both read the same UpdateState, so the button changes its face as
 * that state changes.
 */
import { useTranslation } from "react-i18next";
import type { AvailableUpdate, UpdateState } from "#api";
import { shortenTitle } from "#text";
import { useUpdateState, useUpdateStep } from "#window/lib";
import { Button, Spinner } from "#window/ui";

/** The characters of a release's notes that its tooltip shows. */
const NOTES_LENGTH = 400;

const useTexts = () => useTranslation("update", { keyPrefix: "update" }).t;
/**
 * Empty texts are dropped, so a release without a date or notes leaves no blank line in the
 * tooltip.
 */
const lines = (...texts: string[]) => texts.filter(Boolean).join("\n");

function UpdateButton({ state, available }: { state: UpdateState; available: AvailableUpdate }) {
  const t = useTexts();
  const { downloading, downloaded, error } = state;
  const { version, current, publishedAt, notes } = available;
  // The presence of a downloaded update picks the step, so one button first downloads and then
  // installs, and a retry after an error repeats the step that failed.
  const step = useUpdateStep(downloaded ? "installUpdate" : "downloadUpdate");
  const release = lines(
    t("versionLine", { version, current }),
    publishedAt && t("publishedAt", { date: publishedAt.slice(0, 10) }),
    shortenTitle(notes, NOTES_LENGTH),
  );

  if (downloading) {
    const { received, total } = downloading;
    // Rounded down and held at 100: 2 of 3 bytes gives 66. A total of zero gives 0 instead of a
    // division by zero.
    const percent = total > 0 ? Math.min(100, Math.floor((received * 100) / total)) : 0;
    return (
      <Button
        variant="pill"
        size="pill-xs"
        className="tabular-nums disabled:pointer-events-auto disabled:cursor-default disabled:opacity-100"
        title={release}
        disabled
        data-update-button
        data-update-phase="downloading"
        data-update-percent={percent}
      >
        {t("downloading", { percent })}
      </Button>
    );
  }

  // The order matters: an error with a finished download is a failed install, an error without one
  // a failed download. Testing downloaded first would hide the failed install.
  function face(): [phase: string, text: string, tooltip: string] {
    if (error && downloaded) return ["error", t("installFailed"), lines(error, t("clickRetry"))];
    if (error)
      return [
        "error",
        t("downloadFailed"),
        lines(t("downloadFailedTitle", { error }), t("clickRetry")),
      ];
    if (downloaded) return ["done", t("restartToFinish"), t("downloadedTitle", { version })];
    return ["available", t("updateTo", { version }), release];
  }
  const [phase, text, tooltip] = face();
  return (
    <Button
      variant="pill-primary"
      size="pill-xs"
      title={tooltip}
      disabled={step.isPending}
      onClick={() => step.mutate()}
      data-update-button
      data-update-phase={phase}
    >
      {text}
    </Button>
  );
}

/**
 * An available update goes before checkError, so an update already known is still offered after a
 * later check has failed.
 */
function phaseOf(state: UpdateState | undefined) {
  if (!state) return "checking";
  if (state.available) return "available";
  return state.checkError ? "error" : "latest";
}

/** The running version. Whenever the row is shown, it asks whether there is a newer one. */
export function UpdateRow() {
  const t = useTexts();
  const { data: state, isFetching, refetch } = useUpdateState(true);
  // A running check hides the former result, the update button included, until the answer is in.
  const phase = isFetching ? "checking" : phaseOf(state);
  return (
    <div
      data-update-row
      data-update-check={phase}
      data-settings-row="当前版本"
      className="flex min-h-13 items-center gap-2.5 text-[12px] text-hint"
    >
      <span className="text-[13px] text-ink">{t("currentVersion")}</span>
      <span className="mr-auto font-mono">{state?.current ?? "…"}</span>
      {phase === "checking" && (
        <>
          <Spinner size={11} />
          {t("checking")}
        </>
      )}
      {phase === "available" && state?.available && (
        <UpdateButton state={state} available={state.available} />
      )}
      {phase === "error" && (
        <Button
          variant="text-accent"
          size="inline"
          title={state?.checkError ?? ""}
          onClick={() => void refetch()}
        >
          {t("checkFailed")}
        </Button>
      )}
      {phase === "latest" && t("latest")}
    </div>
  );
}
