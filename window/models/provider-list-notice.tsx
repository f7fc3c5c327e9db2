import { useTranslation } from "react-i18next";
import { errorText, useProviders } from "#window/lib";

/** Stands in place of the vendors while their list is on its way or can't be read. */
export function ProviderListNotice() {
  const { t } = useTranslation(["model", "common"]);
  const { error } = useProviders();
  return error ? (
    <p role="alert" className="text-[12px] text-error">
      {t("modelAccess.readFailed", { message: errorText(error) })}
    </p>
  ) : (
    <p className="text-[12px] text-hint">{t("common:loading")}</p>
  );
}
