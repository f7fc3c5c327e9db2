import { useTranslation } from "react-i18next";
import { UPLOAD_ACCEPT } from "#window/lib";
import { Button, keepFocus, Mascot, StageState, useFileChooser } from "#window/ui";
import { uploadQuietly } from "../sending/uploads.ts";
import { useStageEmpty } from "../stage-empty.ts";

/** What stands behind everything until a chat is opened; it tells a new user how to begin. */
export function LibraryStage({ active }: { active: boolean }) {
  const { t } = useTranslation("states");
  const isEmpty = useStageEmpty();
  const { input, choose } = useFileChooser(uploadQuietly, UPLOAD_ACCEPT);
  if (!active) return null;
  const action = (
    <Button variant="pill-primary" size="pill-lg" onMouseDown={keepFocus} onClick={choose}>
      {t("state.uploadFirst")}
    </Button>
  );
  return (
    <div className="grid h-full place-items-center">
      {input}
      {isEmpty ? (
        <StageState
          title={t("state.emptyTitle")}
          description={t("state.supported")}
          action={action}
        />
      ) : (
        <Mascot size={72} />
      )}
    </div>
  );
}
