/*
 * Shows why a load failed, with one button that either tries again or, after a confirmation,
 * rebuilds the library. The refusal code of the error decides which of the two it is.
 */
import { useTranslation } from "react-i18next";
import { routes } from "#api";
import { api, explanationOf, refusalCode, resetLibraryQueries } from "#window/lib";
import { Button, confirm, toast, useChange } from "#window/ui";
import { askAboutLibrary } from "../ask-about-library.ts";

/** Why the memory can't be counted. Where no other try helps, a new library can take the place of this one. */
export function CountsFailure({ error, onRetry }: { error: unknown; onRetry: () => void }) {
  const { t } = useTranslation(["settings", "common"]);
  const explanation = explanationOf(error);
  // An error without a refusal code becomes an empty string, matches neither code and so gets the
  // plain retry; file_damaged gets the rebuild.
  const isUnusable = ["schema_incompatible", "file_damaged"].includes(refusalCode(error) ?? "");
  const rebuild = useChange(async () => {
    const isSure = await askAboutLibrary((signal) =>
      confirm({
        title: t("overview.rebuildTitle"),
        description: t("overview.rebuildDescription"),
        confirmText: t("overview.rebuild"),
        signal,
      }),
    );
    // A declined question ends the change as a success with nothing sent. The queries are reset
    // only after the rebuild has gone through, so that they read the new library.
    if (!isSure) return;
    await api(routes.memory.rebuild, { body: { confirm: "重建" } });
    toast(t("overview.rebuilt"), "success");
    void resetLibraryQueries();
  });
  return (
    <p
      role="alert"
      className="flex flex-wrap justify-center gap-x-2 text-center text-[12px] text-error"
    >
      {explanation ?? t("common:loadFailed")}
      <Button
        variant="text-accent"
        size="inline"
        className="text-[12px]"
        onClick={isUnusable ? () => rebuild.mutate() : onRetry}
      >
        {isUnusable ? t("overview.rebuild") : t("common:retry")}
      </Button>
    </p>
  );
}
