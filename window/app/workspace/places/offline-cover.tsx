import { useTranslation } from "react-i18next";
import { queryClient, serverOutOfReach, useStore } from "#window/lib";
import { Button, StageState } from "#window/ui";

export const raiseOfflineCover = () => serverOutOfReach.set(true);

/** Asks the server again. A reload would lose the draft and the tray. */
const retry = () => void queryClient.refetchQueries({ type: "active" });

/** Covers the stage and its overlay while the local server can't be reached. */
export function OfflineCover() {
  const { t } = useTranslation(["states", "common"]);
  if (!useStore(serverOutOfReach)) return null;
  return (
    <div className="absolute inset-0 top-13.5 grid place-items-center bg-background">
      <StageState
        title={t("state.offlineTitle")}
        description={t("state.offlineDesc")}
        action={<Button onClick={retry}>{t("common:retry")}</Button>}
      />
    </div>
  );
}
