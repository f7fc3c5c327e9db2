import { downloadUrl, i18n } from "#window/lib";
import { toast, toastError } from "./toasts.ts";

/** Saves a file into Downloads. The browser asks nothing, so a toast tells where the file is. */
export function download(url: string, name: string): Promise<unknown> {
  return downloadUrl(url, name).then(
    () => toast(i18n.t("ui:download.saved", { name }), "success"),
    toastError,
  );
}
