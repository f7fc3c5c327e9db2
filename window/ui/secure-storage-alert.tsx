import { useEffect } from "react";
import { i18n, useSecureStorage } from "#window/lib";
import { toast } from "./toasts.ts";

let isWarned = false;

/** Warns once in the window's life that saved keys cannot be read. */
export function SecureStorageAlert() {
  const { decryptFailed } = useSecureStorage();
  useEffect(() => {
    if (!decryptFailed || isWarned) return;
    isWarned = true;
    toast(i18n.t("ui:secureStorage.locked"), "error", 12_000);
  }, [decryptFailed]);
  return null;
}
