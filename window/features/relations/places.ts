// Where entities lie on the map, in map units: the user is at 0, 0, and y grows downwards.
import type { Band, RelationEntity } from "./ranking.ts";

/** The most entities on the map, and in each band. */
const MAP_LIMIT = 64;
const BAND_BUDGET: Record<Band, number> = {
  month: 22,
  quarter: 34,
  halfYear: 48,
  older: 50,
  unknown: 10,
};

/** Each band's least and greatest distance from the user, and the ages in days that these stand for. */
const BOUNDS = [
  { band: "month", inner: 67, outer: 134, firstDay: 0, lastDay: 30 },
  { band: "quarter", inner: 165, outer: 214, firstDay: 30, lastDay: 90 },
  { band: "halfYear", inner: 244, outer: 286, firstDay: 90, lastDay: 180 },
  { band: "older", inner: 319, outer: 334, firstDay: 180, lastDay: 365 },
] as const;
export const MAP_RADIUS = BOUNDS[3].outer;

/** The row of entities without a date, below the rings. */
export const UNDATED_Y = 332;
const UNDATED_GAP = 64;
/** The arc that an entity needs on its band. */
const LEAST_ARC = 30;

export interface RelationPoint extends RelationEntity {
  x: number;
  y: number;
  r: number;
}

/** The selected entity, if any, and those related to it. */
export interface Focus {
  selected: string | undefined;
  neighbors: ReadonlySet<string>;
}

const nodeRadius = (count: number) => Math.min(16, 4 + 2.6 * Math.log(1 + count));

/** The entities that get a place: the selected one, family and neighbours before all others. */
function chooseShown(entities: RelationEntity[], { selected, neighbors }: Focus): RelationEntity[] {
  const byId = new Map(entities.map((entity) => [entity.id, entity]));
  const named = (ids: Iterable<string>) => [...ids].flatMap((id) => byId.get(id) ?? []);
  const candidates = new Set([
    ...named(selected ? [selected] : []),
    ...entities.filter(({ family }) => family),
    ...named(neighbors),
    ...entities,
  ]);
  const room = { ...BAND_BUDGET };
  const shown = new Set<RelationEntity>();
  for (const entity of candidates) {
    if (shown.size === MAP_LIMIT) break;
    const isWanted =
      entity.band !== "unknown" || entity.id === selected || neighbors.has(entity.id);
    if (isWanted && room[entity.band]-- > 0) shown.add(entity);
  }
  return entities.filter((entity) => shown.has(entity));
}

/** Near when they came up lately, large when they came up often. `entities` are in ranking order. */
export function relationPoints(entities: RelationEntity[], focus: Focus): RelationPoint[] {
  const bands = Object.groupBy(chooseShown(entities, focus), ({ band }) => band);
  const dated = BOUNDS.flatMap(({ band, inner, outer, firstDay, lastDay }) =>
    (bands[band] ?? []).map((entity, index, { length }) => {
      const angle = (index / length) * 2 * Math.PI + inner * 0.023;
      // In a crowded band the members take turns between its two edges.
      const isCrowded = length > Math.floor((2 * Math.PI * inner) / LEAST_ARC);
      const outward = isCrowded
        ? index % 2
        : Math.min(1, (entity.age! - firstDay) / (lastDay - firstDay));
      const distance = inner + (outer - inner) * outward;
      return { ...entity, x: Math.cos(angle) * distance, y: Math.sin(angle) * distance };
    }),
  );
  const undated = (bands.unknown ?? []).map((entity, index, { length }) => ({
    ...entity,
    x: (index - (length - 1) / 2) * UNDATED_GAP,
    y: UNDATED_Y,
  }));
  return [...dated, ...undated].map((point) => ({ ...point, r: nodeRadius(point.count) }));
}
