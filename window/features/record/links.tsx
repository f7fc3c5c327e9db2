import { useLayoutEffect, useRef, useState, type ComponentProps, type FocusEvent } from "react";
import { useTranslation } from "react-i18next";
import type { SourceDetail } from "#api";
import { dimOf, listedTitle } from "#window/memory";
import { Button, Chip, KindDot, type Dimension } from "#window/ui";
import { PageSection } from "./page-section.tsx";

export interface LinkTargets {
  onOpenNode: (nodeId: string) => void;
  onOpenEvent: (eventId: string) => void;
}

/** What reading the record has brought: knowledge, insights and the user's own memories. */
export function Links({ detail, onOpenNode, onOpenEvent }: LinkTargets & { detail: SourceDetail }) {
  const { t } = useTranslation("record");
  const nodes = (...nodeKinds: string[]) =>
    detail.assets
      .filter(({ nodeKind }) => nodeKinds.includes(nodeKind))
      .map((asset) => ({ id: asset.nodeId, label: asset.name, dim: dimOf(asset) }));
  const memories = detail.memoryEvents
    .filter(({ subjectKind }) => subjectKind === "self")
    .map((event) => ({ id: event.eventId, label: listedTitle(event) }));
  const rows: RelationRowProps[] = [
    { kind: "knowledge", items: nodes("knowledge", "fact"), onOpen: onOpenNode },
    { kind: "cognition", items: nodes("cognition"), onOpen: onOpenNode },
    { kind: "memory", items: memories, onOpen: onOpenEvent },
  ];
  const filled = rows.filter(({ items }) => items.length > 0);
  return (
    <PageSection label={t("record.relations")}>
      <div className="space-y-2.5">
        {filled.map((row) => (
          <RelationRow key={row.kind} {...row} />
        ))}
        {filled.length === 0 && <p className="text-[12px] text-hint">{t("record.noAssets")}</p>}
      </div>
    </PageSection>
  );
}

/** The height of one line of chips, and the height above which there is more than one. */
const RELATION_ROW_PX = 26;
const OVERFLOW_PX = 30;
/** More chips than any line holds. A collapsed row draws no others, as a record may have thousands. */
const COLLAPSED_CHIPS = 60;

interface RelationRowProps {
  kind: Exclude<ComponentProps<typeof Chip>["kind"], "entity" | "source">;
  items: { id: string; label: string; dim?: Dimension }[];
  onOpen: (id: string) => void;
}

function RelationRow({ kind, items, onOpen }: RelationRowProps) {
  const { t } = useTranslation("record");
  const [isExpanded, setIsExpanded] = useState(false);
  const [overflows, setOverflows] = useState(false);
  const chips = useRef<HTMLDivElement>(null);
  useLayoutEffect(() => {
    const measure = () => setOverflows(chips.current!.offsetHeight > OVERFLOW_PX);
    const observer = new ResizeObserver(measure);
    observer.observe(chips.current!);
    measure();
    return () => observer.disconnect();
  }, []);
  // The keyboard may reach a chip below the first line.
  const showFocused = ({ target }: FocusEvent<HTMLElement>) => {
    if (target.offsetTop >= RELATION_ROW_PX) setIsExpanded(true);
  };

  const label = t(`record.${kind}`);
  return (
    <div role="group" aria-label={label} className="flex items-start gap-3">
      <span className="flex h-6.5 w-22 shrink-0 items-center gap-2 text-[12px] text-hint">
        <span className="flex w-2 justify-center">
          <KindDot kind={kind} dim={kind === "cognition" ? 2 : 0} />
        </span>
        {label}
      </span>
      <div
        className="min-w-0 flex-1 overflow-clip [--ring-offset:-2px]"
        style={{ maxHeight: isExpanded ? undefined : RELATION_ROW_PX }}
      >
        <div ref={chips} className="relative flex flex-wrap gap-1.5" onFocus={showFocused}>
          {(isExpanded ? items : items.slice(0, COLLAPSED_CHIPS)).map(({ id, ...chip }) => (
            <Chip key={id} kind={kind} {...chip} onClick={() => onOpen(id)} />
          ))}
        </div>
      </div>
      {overflows && (
        <Button
          variant="text-accent"
          size="inline"
          className="h-6.5 text-[11px]"
          aria-expanded={isExpanded}
          onClick={() => setIsExpanded(!isExpanded)}
        >
          {t(isExpanded ? "record.collapse" : "record.expand")}
        </Button>
      )}
    </div>
  );
}
