import { useTranslation } from "react-i18next";
import { EntityKind } from "#vocabulary";
import { Button, classes, SectionLabel } from "#window/ui";
import { EntityDot } from "./colors.tsx";
import type { RelationEntity } from "./ranking.ts";

interface KindFilterProps {
  /** All of them, hidden kinds included. */
  entities: RelationEntity[];
  hidden: ReadonlySet<EntityKind>;
  onToggle: (kind: EntityKind) => void;
}

/** The legend of the map; each kind can be hidden. */
export function KindFilter({ entities, hidden, onToggle }: KindFilterProps) {
  const { t } = useTranslation("graph");
  const byKind = Object.groupBy(entities, ({ kind }) => kind);
  return (
    <div className="bottom-0 left-0 space-y-1.5 @min-[600px]:absolute">
      <div title={t("relations.statsHint")}>
        <SectionLabel>{t("relations.entities")}</SectionLabel>
      </div>
      <div
        role="group"
        aria-label={t("relations.filter")}
        className="flex flex-col items-start gap-2 @max-[600px]:flex-row @max-[600px]:flex-wrap @max-[600px]:gap-x-3"
      >
        {EntityKind.map((kind) => (
          <Button
            key={kind}
            variant="text-ink"
            size="inline"
            className={classes("text-[11px] text-ink/85", hidden.has(kind) && "opacity-55")}
            aria-pressed={!hidden.has(kind)}
            onClick={() => onToggle(kind)}
          >
            <EntityDot kind={kind} isLarge />
            {t(`graph.growth.entityKinds.${kind}`)}{" "}
            <span className="font-mono text-[10px] text-hint">{byKind[kind]?.length ?? 0}</span>
          </Button>
        ))}
      </div>
    </div>
  );
}
