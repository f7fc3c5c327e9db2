/*
 * Decides which level of the scene is shown and offers it to the camera, whose onLevel sets the
 * user's choice. The scene is cut again only when it, the level or a selected orphan changes. A
 * hierarchy without depth has no levels to offer.
 */
import { useMemo, useState } from "react";
import type { Levels } from "../engine/camera.ts";
import type { LoadedScene } from "./cached-scene.ts";
import { depthOf, ORPHAN_DEPTH } from "./hierarchy.ts";
import { visibleAtLevel } from "./to-scene.ts";

const NOTHING = { nodes: [], links: [] };

/** How deep the hierarchy is shown: as the user zoomed, but always down to the selected node. */
export function useLevel(scene: LoadedScene | undefined, selectedId: string | null) {
  const [chosen, setChosen] = useState<number>();
  const max = scene?.maxDepth ?? 0;
  const defaultLevel = Math.min(2, max);
  const selected = scene?.byId.get(selectedId ?? "");
  const depth = selected ? depthOf(selected) : 0;
  const orphanId = depth === ORPHAN_DEPTH ? selectedId : null;
  // With 1 chosen and a node at depth 3 selected, the level is 3. An orphan's depth of 99 would
  // exceed any maximum, so it counts as 0 here and is revealed by its id instead.
  const level = Math.max(Math.min(chosen ?? defaultLevel, max), orphanId ? 0 : depth);

  const shown = useMemo(
    () =>
      scene
        ? visibleAtLevel(
            scene,
            level,
            orphanId ? new Set([...scene.revealedIds, orphanId]) : scene.revealedIds,
          )
        : NOTHING,
    [scene, level, orphanId],
  );
  const levels = useMemo(
    (): Levels | undefined =>
      max ? { level, min: 0, max, defaultLevel, onLevel: setChosen } : undefined,
    [level, max, defaultLevel],
  );
  return { shown, levels };
}
