import { useState } from "react";
import { useTranslation } from "react-i18next";
import { CardLink, Disclosure } from "#window/memory";
import { Button, classes, SectionLabel } from "#window/ui";
import { ENTITY_COLOR, EntityDot } from "./colors.tsx";
import type { RelationEntity } from "./ranking.ts";

/** How many entities lead the ranking, and how many more each step shows. */
const TOP = 5;
const PAGE = 20;

interface RowProps {
  entity: RelationEntity;
  /** The width of the bar under the row, from 0 to 1. */
  bar?: number;
  onSelect: (id: string) => void;
}

function Row({ entity, bar, onSelect }: RowProps) {
  const { t } = useTranslation("graph");
  const { id, name, kind, count } = entity;
  return (
    <Button
      variant="menu"
      size="auto"
      className="-mx-2 flex w-[calc(100%+16px)] items-stretch gap-1.5 px-2 [--ring-offset:-2px]"
      onClick={() => onSelect(id)}
    >
      <span className="flex items-center gap-2 text-[10.5px] whitespace-nowrap text-hint">
        <EntityDot kind={kind} />
        {/* Beside a long name the kind, which the dot's colour tells too, wraps out of sight. */}
        <span className="flex h-4.5 min-w-0 flex-1 flex-wrap content-start gap-x-2 overflow-hidden leading-4.5">
          <span title={name} className="max-w-full truncate text-[12px] text-ink">
            {name}
          </span>
          <span>{t(`graph.growth.entityKinds.${kind}`)}</span>
        </span>
        <span>{t("relations.mentions", { count })}</span>
      </span>
      {bar !== undefined && (
        <span
          className={classes("h-0.75 rounded-full bg-current opacity-70", ENTITY_COLOR[kind])}
          style={{ width: `${100 * bar}%` }}
        />
      )}
    </Button>
  );
}

interface RelationListProps {
  /** Those whose kind is shown, in ranking order. */
  entities: RelationEntity[];
  onSelect: (id: string) => void;
}

function PagedRows({ entities, onSelect, from = 0 }: RelationListProps & { from?: number }) {
  const { t } = useTranslation("graph");
  const [limit, setLimit] = useState(PAGE);
  return (
    <div>
      {entities.slice(from, limit).map((entity) => (
        <Row key={entity.id} entity={entity} onSelect={onSelect} />
      ))}
      {limit < entities.length && (
        <CardLink className="mt-1" onClick={() => setLimit(limit + PAGE)}>
          {t("relations.more")}
        </CardLink>
      )}
    </div>
  );
}

/** The most mentioned entities, and below them all others. */
export function RelationList({ entities, onSelect }: RelationListProps) {
  const { t } = useTranslation("graph", { keyPrefix: "relations" });
  const dated = entities.filter(({ band }) => band !== "unknown");
  const undated = entities.filter(({ band }) => band === "unknown");
  const most = dated[0]?.count || 1;
  return (
    <section
      aria-label={t("ranking")}
      className="h-full space-y-3 overflow-y-auto overscroll-contain px-2 py-1"
    >
      <SectionLabel>{t("ranking")}</SectionLabel>
      {entities.length === 0 && <p className="text-[11px] text-hint">{t("noMatches")}</p>}
      <div>
        {dated.slice(0, TOP).map((entity) => (
          <Row key={entity.id} entity={entity} bar={entity.count / most} onSelect={onSelect} />
        ))}
      </div>
      {dated.length > TOP && (
        <Disclosure title={t("allEntities")}>
          <PagedRows entities={dated} from={TOP} onSelect={onSelect} />
        </Disclosure>
      )}
      {undated.length > 0 && (
        <>
          <SectionLabel>{t("bands.unknown")}</SectionLabel>
          <PagedRows entities={undated} onSelect={onSelect} />
        </>
      )}
    </section>
  );
}
