import { useTranslation } from "react-i18next";
import { Button } from "#window/ui";
import { StatePicture, type StateProps } from "./state-picture.tsx";

/** The local server is out of reach. What a retry is, and when the state goes, is up to the screen. */
export function OfflineState({ onRetry, active }: StateProps & { onRetry: () => void }) {
  const { t } = useTranslation(["states", "common"]);
  return (
    <div className="flex flex-col items-center text-center">
      <StatePicture scene="offline" active={active} />
      <h2 className="-mt-3.5 text-[17px] font-semibold">{t("state.offlineTitle")}</h2>
      <p className="mt-2 max-w-90 text-[13px] leading-[1.7] text-balance text-hint">
        {t("state.offlineDesc")}
      </p>
      <Button
        variant="pill-primary"
        size="pill-lg"
        className="mt-4.5 px-5.5"
        onClick={() => onRetry()}
      >
        {t("common:retry")}
      </Button>
    </div>
  );
}
