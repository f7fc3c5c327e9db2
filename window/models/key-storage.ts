import { useTranslation } from "react-i18next";
import { useSecureStorage } from "#window/lib";

/** Why no key can be saved now, as the user reads it. */
export function useKeyStorageBlock(): string | undefined {
  const { t } = useTranslation("ui");
  const { available, decryptFailed } = useSecureStorage();
  const { platform: context } = window.kestrilon;
  if (!available) return t("secureStorage.unavailable", { context });
  return decryptFailed ? t("secureStorage.locked") : undefined;
}
