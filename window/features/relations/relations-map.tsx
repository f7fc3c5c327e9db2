import { useMemo } from "react";
import { useTranslation } from "react-i18next";
import { StageCursor } from "#window/canvas";
import { useStore, type Store } from "#window/lib";
import { classes } from "#window/ui";
import { HOME, project, type Camera } from "./camera.ts";
import {
  meetsAnyCircle,
  relationLabels,
  RING_LABEL_WIDTH,
  ringLabelAngle,
  ringLabelBox,
} from "./labels.ts";
import { EntityMark, RelationLine, Rings, SelfMark } from "./map-marks.tsx";
import { relationPoints, UNDATED_Y, type Focus } from "./places.ts";
import { RELATION_RINGS, type RelationEntity } from "./ranking.ts";
import { useMapInput } from "./use-map-input.ts";

interface RelationsMapProps {
  active: boolean;
  /** Those whose kind is shown, in ranking order. */
  entities: RelationEntity[];
  focus: Focus;
  /** A store that only the map reads, so that a drag renders nothing else. */
  camera: Store<Camera>;
  onSelect: (id?: string) => void;
}

export function RelationsMap({ active, entities, focus, camera, onSelect }: RelationsMapProps) {
  const { t } = useTranslation("graph", { keyPrefix: "relations" });
  const { size, input } = useMapInput(camera, () => onSelect());
  const points = useMemo(() => relationPoints(entities, focus), [entities, focus]);
  const projection = project(points, size, useStore(camera));
  const { self, scale, markScale, hasUndated, drawn } = projection;
  const { width, height } = size;

  // Chosen on the map as it first stands, so that the labels don't jump while it is zoomed.
  const angles = useMemo(() => {
    const atHome = project(points, size, HOME);
    return RELATION_RINGS.map(({ radius }) => ringLabelAngle(radius, atHome));
  }, [points, size]);
  // On a map so small that its circles have shrunk, a ring's label gives way to them.
  const bandLabels = RELATION_RINGS.map(({ band, radius }, ring) => ({
    text: t(`bands.${band}`),
    ...ringLabelBox(radius, angles[ring]!, projection),
  })).filter((box) => markScale === 1 || !meetsAnyCircle(box, projection));
  if (hasUndated)
    bandLabels.push({
      text: t("bands.unknown"),
      x: self.x,
      y: self.y + UNDATED_Y * scale - 16,
      w: RING_LABEL_WIDTH,
    });
  // The user's own disc is as high as three labels.
  const selfBoxes = [-12, 0, 12].map((down) => ({ x: self.x, y: self.y + down, w: 42 }));
  const selected = active ? drawn.find(({ id }) => id === focus.selected) : undefined;
  const lines = selected
    ? drawn.filter(({ id }) => focus.neighbors.has(id)).map((to) => ({ from: selected, to }))
    : [];
  const surroundings = { labels: [...bandLabels, ...selfBoxes], lines, mapWidth: width };
  const labels = active ? relationLabels(drawn, focus, surroundings) : undefined;

  return (
    <div className="relative min-h-0 w-full flex-1 basis-0">
      <svg
        role="img"
        data-once
        aria-label={t("map")}
        aria-description={t("legend")}
        viewBox={`${-width / 2} ${-height / 2} ${width} ${height}`}
        className={classes(
          "absolute inset-0 size-full cursor-grab touch-none select-none active:cursor-grabbing",
          !active && "pointer-events-none opacity-30",
        )}
        {...input}
      >
        {width > 0 && height > 0 && (
          <g fill="none" textAnchor="middle" className="pointer-events-none">
            <Rings {...self} scale={scale} />
            {active &&
              bandLabels.map(({ text, x, y }) => (
                <text key={text} x={x} y={y} className="fill-hint text-[10px]">
                  {text}
                </text>
              ))}
            {lines.map((line) => (
              <RelationLine key={line.to.id} {...line} />
            ))}
            <SelfMark {...self} scale={markScale} />
            {drawn.map((point) => (
              <EntityMark
                key={point.id}
                point={point}
                focus={focus}
                label={labels?.get(point.id)}
                onSelect={onSelect}
              />
            ))}
          </g>
        )}
      </svg>
      {active && (
        <StageCursor
          label={t("map")}
          selectedId={focus.selected}
          spots={() =>
            drawn.map((spot) => ({ ...spot, x: spot.x + width / 2, y: spot.y + height / 2 }))
          }
          onPick={(id) => onSelect(id === focus.selected ? undefined : id)}
        />
      )}
    </div>
  );
}
