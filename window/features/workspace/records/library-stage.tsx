import { useTranslation } from "react-i18next";
import { UPLOAD_ACCEPT } from "#window/lib";
import { Button, keepFocus, Mascot, StageState, useFileChooser } from "#window/ui";
import { useRecords } from "./use-records.ts";

/** What stands behind everything until a chat is opened; it tells a new user how to begin. */
export function LibraryStage({ onUpload }: { onUpload: (files: File[]) => void }) {
  const { t } = useTranslation("states");
  const { data } = useRecords();
  const { input, choose } = useFileChooser(onUpload, UPLOAD_ACCEPT);
  if (!data) return null;
  if (data.pages[0]?.items.length) return <Mascot size={72} />;
  return (
    <StageState
      title={t("state.emptyTitle")}
      description={t("state.supported")}
      action={
        <>
          {input}
          <Button variant="pill-primary" size="pill-lg" onMouseDown={keepFocus} onClick={choose}>
            {t("state.uploadFirst")}
          </Button>
        </>
      }
    />
  );
}
