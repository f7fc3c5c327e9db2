import { useTranslation } from "react-i18next";
import type { SourceDetail } from "#api";
import { formatBytes, formatDateTime, formatWordCount } from "#window/lib";
import { MarkdownMessage } from "#window/markdown";
import { listedTitle } from "#window/memory";
import { dotted, sourceKindLabel } from "#window/records";
import { Button, classes, KindDot, SectionLabel } from "#window/ui";

/** The most links that are listed; the record's page has all. */
const RELATION_LIMIT = 12;

const DIMENSIONS = { knowledge: 0, cognition: 2, entity: 0, memory: 1 } as const;
const TONES: Partial<Record<SourceDetail["extractStatus"], string>> = {
  failed: "text-error",
  running: "text-warning",
  waiting: "text-warning",
};

function kindOf(nodeKind: string): keyof typeof DIMENSIONS {
  if (nodeKind === "knowledge" || nodeKind === "fact") return "knowledge";
  return nodeKind === "cognition" ? "cognition" : "entity";
}

interface ExtractResultProps {
  detail: SourceDetail;
  onOpenSource: (sourceId: string) => void;
}

/** In short, what reading a record has brought. */
export function ExtractResult({ detail, onOpenSource }: ExtractResultProps) {
  const { t } = useTranslation("files");
  const { extractStatus, summary } = detail;
  const rows = [
    ...detail.assets.map(({ nodeId, name, nodeKind }) => ({
      id: nodeId,
      name,
      kind: kindOf(nodeKind),
    })),
    ...detail.memoryEvents.map((event) => ({
      id: event.eventId,
      name: listedTitle(event),
      kind: "memory" as const,
    })),
  ];
  const meta = dotted(
    t(`files.status.${extractStatus}`),
    formatDateTime(detail.capturedAt),
    sourceKindLabel(detail),
    formatBytes(detail.sizeBytes),
    formatWordCount(detail.wordCount),
    extractStatus === "failed" && detail.lastError,
  );
  const toRecord = (text: string) => (
    <Button
      variant="link"
      size="inline"
      className="mt-3 flex text-[12px] font-normal"
      onClick={() => onOpenSource(detail.sourceId)}
    >
      {text}
    </Button>
  );
  return (
    <div className="px-5 py-4 wrap-anywhere">
      <h2 className="text-[16px] font-semibold">{detail.title}</h2>
      <p className={classes("mt-1 text-[11px]", TONES[extractStatus] ?? "text-hint")}>{meta}</p>

      <SectionLabel className="mt-6 mb-2">{t("files.summary")}</SectionLabel>
      {summary ? (
        <MarkdownMessage text={summary} />
      ) : (
        <p className="text-[12px] text-hint">{t("files.noSummary")}</p>
      )}

      <SectionLabel className="mt-6 mb-2">
        {t("files.relations", { count: rows.length })}
      </SectionLabel>
      {rows.length === 0 && <p className="text-[12px] text-hint">{t("files.noAssets")}</p>}
      <ul>
        {rows.slice(0, RELATION_LIMIT).map(({ id, name, kind }) => (
          <li
            key={id}
            className="flex items-center gap-2.5 border-b border-stone py-1.5 text-[12.5px]"
          >
            <KindDot kind={kind} dim={DIMENSIONS[kind]} size={6} />
            <span title={name} className="flex-1 truncate">
              {name}
            </span>
            <span className="shrink-0 text-[11px] text-hint">{t(`files.${kind}`)}</span>
          </li>
        ))}
      </ul>
      {rows.length > RELATION_LIMIT &&
        toRecord(t("files.moreRelations", { count: rows.length - RELATION_LIMIT }))}
      {toRecord(t("files.seeAllInRecord"))}
    </div>
  );
}
