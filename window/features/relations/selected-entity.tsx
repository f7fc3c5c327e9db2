import { useTranslation } from "react-i18next";
import { formatDate } from "#window/lib";
import { CardSection, EntityProfileCard, type EntityLinks } from "#window/memory";
import { LabelChip } from "#window/ui";
import { ENTITY_COLOR, EntityDot } from "./colors.tsx";
import type { RelationEntity } from "./ranking.ts";

interface SelectedEntityProps {
  entity: RelationEntity;
  /** In ranking order. */
  neighbors: RelationEntity[];
  links: Omit<EntityLinks, "onOpenEntity">;
  onSelect: (id?: string) => void;
}

function MentionSummary({ entity: { count, lastAt, band, family } }: { entity: RelationEntity }) {
  const { t } = useTranslation("graph", { keyPrefix: "relations" });
  return (
    <>
      <dl className="grid grid-cols-[auto_1fr] gap-x-3 gap-y-1.5 text-[11px] [&_dd]:text-right [&_dt]:text-hint">
        <dt>{t("total")}</dt>
        <dd>{t("mentions", { count })}</dd>
        <dt>{t("last")}</dt>
        <dd>
          {lastAt && <div>{formatDate(lastAt)}</div>}
          {t(`bands.${band}`)}
        </dd>
      </dl>
      {family && <p className="text-[11px] text-accent">{t("family")}</p>}
    </>
  );
}

/** The entity's card, with what the map knows of it. */
export function SelectedEntity({ entity, neighbors, links, onSelect }: SelectedEntityProps) {
  const { t } = useTranslation("graph");
  const related = (
    <CardSection title={t("relations.related")} className="flex flex-wrap gap-1.5">
      {neighbors.map(({ id, name, kind }) => (
        <LabelChip
          key={id}
          label={name}
          icon={<EntityDot kind={kind} />}
          maxWidth={145}
          onClick={() => onSelect(id)}
        />
      ))}
    </CardSection>
  );
  return (
    <EntityProfileCard
      {...links}
      entityId={entity.id}
      knownName={entity.name}
      onOpenEntity={onSelect}
      onClose={() => onSelect()}
      relationOverview={{
        colorClass: ENTITY_COLOR[entity.kind],
        badge: `${t(`graph.growth.entityKinds.${entity.kind}`)} · ${t("relations.entities")}`,
        archiveLabel: t("relations.archive"),
        summary: <MentionSummary entity={entity} />,
        related,
      }}
    />
  );
}
