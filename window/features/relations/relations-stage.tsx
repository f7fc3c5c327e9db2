import { useMemo, useState } from "react";
import { useTranslation } from "react-i18next";
import type { GraphEdge } from "#api";
import type { EntityKind } from "#vocabulary";
import { GraphControls, queryState, StageCover, ZOOM_STEP } from "#window/canvas";
import { Store, useTheme } from "#window/lib";
import { useGraphQuery, type EntityLinks } from "#window/memory";
import { classes } from "#window/ui";
import { HOME, zoomed } from "./camera.ts";
import { STAGE_COLORS } from "./colors.tsx";
import { KindFilter } from "./kind-filter.tsx";
import { confirmedNeighbors, relationEntities, type RelationEntity } from "./ranking.ts";
import { RelationList } from "./relation-list.tsx";
import { RelationsMap } from "./relations-map.tsx";
import { SelectedEntity } from "./selected-entity.tsx";

interface RelationsStageProps extends Omit<EntityLinks, "onOpenEntity"> {
  /** False while something covers the stage. */
  active: boolean;
  selectedNodeId: string | undefined;
  onSelectNode: (nodeId?: string) => void;
}

export function RelationsStage(props: RelationsStageProps) {
  const { t } = useTranslation("graph", { keyPrefix: "relations" });
  const [theme] = useTheme();
  const query = useGraphQuery("relations");
  const { data, dataUpdatedAt } = query;
  const ranked = useMemo(
    () => relationEntities(data?.nodes ?? [], dataUpdatedAt),
    [data, dataUpdatedAt],
  );

  const state = queryState(query) ?? (
    <div className="max-w-90 text-center">
      <h2 className="text-[17px] font-semibold">{t("empty")}</h2>
      <p className="mt-2 text-[13px] leading-[1.7] text-balance text-hint">{t("emptyHint")}</p>
    </div>
  );

  return (
    <div
      inert={!props.active}
      className="absolute inset-0 bg-[radial-gradient(90%_70%_at_50%_40%,var(--glow),transparent_60%)] px-[clamp(16px,2.2vw,32px)] pt-17 pb-[calc(var(--composer-h,118px)+50px)]"
      style={STAGE_COLORS[theme]}
    >
      {data && ranked.length > 0 ? (
        <MapAndColumn {...props} ranked={ranked} edges={data.edges} />
      ) : (
        props.active && <StageCover>{state}</StageCover>
      )}
    </div>
  );
}

function MapAndColumn(
  props: RelationsStageProps & { ranked: RelationEntity[]; edges: GraphEdge[] },
) {
  const { active, selectedNodeId, onSelectNode, ranked, edges, ...links } = props;
  const [camera] = useState(() => new Store(HOME));
  const [hidden, setHidden] = useState<ReadonlySet<EntityKind>>(new Set());
  const visible = useMemo(() => ranked.filter(({ kind }) => !hidden.has(kind)), [ranked, hidden]);
  const selected = visible.find(({ id }) => id === selectedNodeId);
  const focus = useMemo(() => {
    if (!selected) return { selected, neighbors: new Set<string>() };
    const ids = new Set(visible.map(({ id }) => id));
    return { selected: selected.id, neighbors: confirmedNeighbors(selected.id, edges, ids) };
  }, [selected, visible, edges]);

  function toggle(kind: EntityKind): void {
    setHidden(hidden.symmetricDifference(new Set([kind])));
    if (selected?.kind === kind) onSelectNode();
  }
  const zoomBy = (factor: number) => () => camera.set(zoomed(camera.get(), factor));

  return (
    <div className="grid h-full grid-cols-1 grid-rows-[3fr_2fr] gap-3 @min-[600px]:grid-cols-[1fr_236px] @min-[600px]:grid-rows-1">
      <div className="relative flex min-h-0 flex-col">
        <RelationsMap
          active={active}
          entities={visible}
          focus={focus}
          camera={camera}
          onSelect={onSelectNode}
        />
        {active && <KindFilter entities={ranked} hidden={hidden} onToggle={toggle} />}
      </div>
      {active && (
        <>
          {/* The column ends above the zoom buttons. */}
          <div
            className={classes(
              "min-h-0 pb-9",
              selected
                ? "@min-[680px]:pb-[max(0px,115px-var(--composer-h,118px))]"
                : "@min-[680px]:pb-[max(0px,154px-var(--composer-h,118px))]",
            )}
          >
            {selected ? (
              <SelectedEntity
                key={selected.id}
                entity={selected}
                neighbors={visible.filter(({ id }) => focus.neighbors.has(id))}
                links={links}
                onSelect={onSelectNode}
              />
            ) : (
              <RelationList entities={visible} onSelect={onSelectNode} />
            )}
          </div>
          <GraphControls
            onZoomIn={zoomBy(ZOOM_STEP)}
            onZoomOut={zoomBy(1 / ZOOM_STEP)}
            onReset={() => camera.set(HOME)}
          />
        </>
      )}
    </div>
  );
}
