import { useTranslation } from "react-i18next";
import { formatBytes } from "#window/lib";
import { Button } from "#window/ui";
import { TEXT_LIMIT } from "../file-data.ts";
import { Note } from "../parts.tsx";

/** How many characters of a text are shown at first, and added by each press. */
export const CHUNK = 200_000;

interface TextEndProps {
  /** Characters that are read but not shown. */
  rest: number;
  isCut: boolean;
  onMore: () => void;
}

/** Stands below a text: offers its next part, or says that the file goes on unread. */
export function TextEnd({ rest, isCut, onMore }: TextEndProps) {
  const { t } = useTranslation("files");
  if (rest <= 0 && !isCut) return null;
  return (
    <div className="mt-4 space-y-3 font-sans">
      {rest > 0 && (
        <Button variant="pill" size="pill-sm" onClick={onMore}>
          {t("files.loadMore", { count: Math.ceil(rest / 1000) })}
        </Button>
      )}
      {isCut && <Note>{t("files.cutOff", { size: formatBytes(TEXT_LIMIT) })}</Note>}
    </div>
  );
}
