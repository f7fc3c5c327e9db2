import { useEffect, useMemo, useState } from "react";
import type { TimelineDetail } from "#api";
import {
  bucketKey,
  bucketRange,
  periodKey,
  periodName,
  periodOfKey,
  type Granularity,
} from "#vocabulary";
import { useToday } from "#window/lib";
import {
  axisOf,
  drill,
  granularityFor,
  leapt,
  periodsIn,
  shifted,
  shownWindow,
  stepped,
  windowFor,
  type TimelineWindow,
} from "./axis.ts";
import type { MemorySceneData } from "./engine/frame.ts";
import { pointOf, toFloats } from "./points.ts";
import { useOrbits, useTimelineBuckets } from "./queries.ts";

/**
 * What the canvas shows of the timeline, and the ways to move along it. A memory that was selected
 * elsewhere is brought into the middle.
 */
export function useTimeline(
  zoom: Granularity,
  onZoomChange: (zoom: Granularity) => void,
  selected: TimelineDetail | null | undefined,
) {
  const query = useTimelineBuckets(zoom);
  const response = query.data;
  // One for each granularity: the address changes a moment after the window.
  const [chosen, setChosen] = useState<{ [Gran in Granularity]?: TimelineWindow }>({});
  const choose = (gran: Granularity, window?: TimelineWindow) =>
    setChosen((all) => ({ ...all, [gran]: window }));

  useToday(); // The axis reaches up to today, so it grows at midnight.
  const axis = axisOf(response, zoom);
  const shown = shownWindow(chosen[zoom], axis);
  const periods = periodsIn(shown, axis);
  const keys = periods.map((period) => periodKey(period, zoom));

  const buckets = useMemo(
    () => new Map(response?.buckets.map((bucket) => [bucket.key, bucket])),
    [response],
  );
  const floats = useMemo(() => toFloats(response?.floating ?? []), [response]);
  const lacksMemories = keys.some((key) => (buckets.get(key)?.nodeCount ?? 0) > 1);
  const range = { from: bucketRange(keys[0]!, zoom).from, to: bucketRange(keys.at(-1)!, zoom).to };
  const orbits = useOrbits(zoom, lacksMemories ? range : undefined);

  const data: MemorySceneData = {
    points: keys.map((key, index) =>
      pointOf(
        { key, name: periodName(periods[index]!, zoom) },
        buckets.get(key),
        orbits?.buckets.find((bucket) => bucket.key === key),
      ),
    ),
    selIdx: shown.sel,
    canShiftEarlier: shown.start > axis.first,
    canShiftLater: periods.at(-1)! < axis.last,
    floats,
    todayKey: bucketKey(axis.now.toISOString(), zoom),
  };

  const { eventId, occurredAt, validFrom, validTo, subjectKind } = selected ?? {};
  const sought = subjectKind === "self" && (occurredAt ?? validFrom) ? selected : undefined;
  const neededZoom = sought ? granularityFor(sought, zoom) : zoom;
  useEffect(() => {
    if (neededZoom !== zoom) onZoomChange(neededZoom);
  }, [neededZoom, zoom, onZoomChange]);

  // The selected memory is sought anew when its times or the axis change, not when the user moves away.
  const canSeek = sought && response && neededZoom === zoom;
  const search = canSeek
    ? [eventId, occurredAt, validFrom, validTo, zoom, axis.first, axis.last].join()
    : "";
  const [lastSearch, setLastSearch] = useState("");
  if (search !== lastSearch) {
    setLastSearch(search);
    const window = canSeek && windowFor(sought, shown, axis);
    if (window) choose(zoom, window);
  }

  return {
    query,
    data,
    select: (sel: number) => choose(zoom, { start: shown.start, sel }),
    /** Computed from the latest state, since a drag may take several steps between two renders. */
    shift: (steps: number) =>
      setChosen((all) => ({ ...all, [zoom]: shifted(shownWindow(all[zoom], axis), steps, axis) })),
    step: (direction: -1 | 1) => choose(zoom, stepped(shown, direction, axis)),
    leap: (direction: -1 | 1) => {
      const filled = [...buckets.keys()].map((key) => periodOfKey(key, zoom));
      choose(zoom, leapt(shown, direction, filled, axis));
    },
    drillInto: (key: string) => {
      const finer = drill(periodOfKey(key, zoom), axis);
      if (!finer) return;
      choose(finer.gran, finer.window);
      onZoomChange(finer.gran);
    },
    setZoom: (gran: Granularity) => {
      choose(gran);
      onZoomChange(gran);
    },
  };
}
