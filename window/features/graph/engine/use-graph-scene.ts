import { useEffect, useEffectEvent, useMemo, useRef, type RefObject } from "react";
import { GraphScene, type SceneOptions } from "./graph-scene.ts";
import type { EngineLink, EngineNode } from "./items.ts";

interface SceneInputs {
  nodes: EngineNode[];
  links: EngineLink[];
  selected: string | null;
  /** Data that arrives meanwhile glides in slowly, and its new links appear one after another. */
  reveal: boolean;
  /** Handed to the scene whenever it is another object. */
  options: SceneOptions;
}

/** Keeps one scene on the canvas for the life of its view, and hands it every change. */
export function useGraphScene(canvas: RefObject<HTMLCanvasElement | null>, inputs: SceneInputs) {
  const { nodes, links, selected, options } = inputs;
  const scene = useRef<GraphScene>(null);
  const latest = useEffectEvent(() => inputs);

  useEffect(() => {
    const made = (scene.current =
      canvas.current && new GraphScene(canvas.current, latest().options));
    return () => {
      made?.destroy();
      scene.current = null;
    };
  }, [canvas]);
  useEffect(() => scene.current?.setData(nodes, links, latest().reveal), [nodes, links]);
  useEffect(() => scene.current?.setSelected(selected), [selected]);
  useEffect(() => scene.current?.setOptions(options), [options]);

  return useMemo(
    () => ({
      zoomIn: () => scene.current?.stepZoom(1),
      zoomOut: () => scene.current?.stepZoom(-1),
      reset: () => scene.current?.reset(),
      spots: () => scene.current?.spots() ?? [],
      focusNode: (id: string) => scene.current?.focusNode(id),
    }),
    [],
  );
}
