import { useState } from "react";
import { useTranslation } from "react-i18next";
import { CardLink, relationText, type EntityLinks } from "#window/memory";
import { Button, SectionLabel } from "#window/ui";
import { NodeDot, type NodeLook } from "./node-dot.tsx";
import type { RelatedRow, Relation } from "./related.ts";

/** The rows that are shown until the user asks for all. */
const RELATED_LIMIT = 6;

/** How many members of a topic or cluster the canvas shows, and the way to load or drop the rest. */
export interface Expansion {
  memberCount: number;
  shownCount: number;
  expanded: boolean;
  loading: boolean;
  onToggle: () => void;
}

export interface RowLinks extends Pick<EntityLinks, "onOpenNode" | "onOpenEntity" | "onOpenEvent"> {
  /** How a node looks on the canvas, if it is there. */
  nodeVM: (nodeId: string) => NodeLook | undefined;
  onOpenRelation: (via: Relation) => void;
}

const useTexts = () => useTranslation("graph", { keyPrefix: "graph" }).t;

function ExpandButton({ expand, isTopic }: { expand: Expansion; isTopic: boolean }) {
  const t = useTexts();
  const { memberCount, shownCount, expanded, loading, onToggle } = expand;
  function text(): string {
    if (loading) return t("expanding");
    if (!expanded) return t("expandAll", { count: memberCount });
    return isTopic ? t("growth.collapseTopic") : t("collapse", { count: shownCount });
  }
  return (
    <CardLink
      aria-expanded={expanded}
      disabled={loading}
      title={expanded ? undefined : t("expandAllHint", { shown: shownCount })}
      onClick={() => onToggle()}
    >
      {text()}
    </CardLink>
  );
}

function Row({ row, links }: { row: RelatedRow; links: RowLinks }) {
  const t = useTexts();
  const { type, id, name, entityKind, via } = row;
  const look: NodeLook | undefined = entityKind
    ? { kind: "entity", dim: 0, entityKind }
    : links.nodeVM(id);
  const openNode = entityKind ? links.onOpenEntity : links.onOpenNode;
  return (
    <li>
      <div className="flex items-center gap-2">
        <NodeDot look={type === "node" ? look : undefined} size={6} />
        <Button
          variant="text-accent"
          size="inline"
          title={name}
          className="block min-w-0 shrink truncate text-[12px] text-ink"
          onClick={() => (type === "event" ? links.onOpenEvent : openNode)(id)}
        >
          {name}
        </Button>
        {via && (
          <Button
            variant="text-accent"
            size="inline"
            title={t("growth.openRelation")}
            className="ml-auto text-[10.5px]"
            disabled={!via.edgeId}
            onClick={() => links.onOpenRelation(via)}
          >
            {via.direction === "out"
              ? `${relationText(via.relation)} →`
              : `← ${relationText(via.relation)}`}
          </Button>
        )}
      </div>
      {via?.inference && (
        <p className="pl-3.5 text-[10.5px] text-hint">
          {t("aiInferred")} · {via.inference.reason || t("noReason")}
        </p>
      )}
    </li>
  );
}

interface RelatedListProps {
  rows: RelatedRow[];
  expand: Expansion | undefined;
  isTopic: boolean;
  links: RowLinks;
}

export function RelatedList({ rows, expand, isTopic, links }: RelatedListProps) {
  const t = useTexts();
  const [showsAll, setShowsAll] = useState(false);
  if (!expand && !rows.length) return null;
  return (
    <section aria-label={t("relations")} className="space-y-2 border-t border-stone pt-3">
      <div className="flex flex-wrap items-baseline justify-between gap-x-3 gap-y-1">
        <SectionLabel className="tracking-wider">
          {t("relations")}
          {rows.length > 0 && ` · ${rows.length}`}
        </SectionLabel>
        {expand && <ExpandButton expand={expand} isTopic={isTopic} />}
      </div>
      <ul className="space-y-1.5 empty:hidden">
        {(showsAll ? rows : rows.slice(0, RELATED_LIMIT)).map((row) => (
          <Row key={row.key} row={row} links={links} />
        ))}
      </ul>
      {rows.length > RELATED_LIMIT && (
        <CardLink onClick={() => setShowsAll(!showsAll)}>
          {showsAll ? t("showFewerRelated") : t("showAllRelated", { count: rows.length })}
        </CardLink>
      )}
    </section>
  );
}
