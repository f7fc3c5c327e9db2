import { useTranslation } from "react-i18next";
import { useProviders } from "#window/lib";
import { ReadFailure } from "#window/ui";

/** Stands in place of the vendors while their list is on its way or can't be read. */
export function ProviderListNotice() {
  const { t } = useTranslation("common");
  const { error } = useProviders();
  return error ? (
    <ReadFailure error={error} />
  ) : (
    <p className="text-[12px] text-hint">{t("loading")}</p>
  );
}
