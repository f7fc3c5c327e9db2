import { ChevronRight } from "lucide-react";
import { useTranslation } from "react-i18next";
import { archiveNameOf, type SourceDetail } from "#api";
import { dotted, sizeAndFormat } from "#window/records";
import { Button } from "#window/ui";
import { PageSection } from "./page-section.tsx";

/** Leads to the record's original, as long as that is kept. */
export function OriginalCard({ detail, onOpen }: { detail: SourceDetail; onOpen: () => void }) {
  const { t } = useTranslation("record");
  const name = archiveNameOf(detail.originalFilename ?? detail.title);
  const isKept = detail.originStatus !== "asset_only";
  return (
    <PageSection label={t("record.original")}>
      <Button
        variant="card"
        size="auto"
        title={isKept ? t("record.openOriginal") : undefined}
        disabled={!isKept}
        onClick={onOpen}
      >
        <span className="min-w-0 flex-1">
          <span className="block truncate text-[13px]">{name}</span>
          <span className="mt-0.5 block text-[11px] text-hint">
            {isKept
              ? dotted(sizeAndFormat(detail), t("record.originalWhere"))
              : t("record.assetOnly")}
          </span>
        </span>
        {isKept && <ChevronRight size={14} aria-hidden className="text-hint" />}
      </Button>
    </PageSection>
  );
}
