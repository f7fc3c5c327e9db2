import { useEffect, useEffectEvent, useRef } from "react";
import { useTranslation } from "react-i18next";
import { useCanvasPalette } from "#window/canvas";
import { classes } from "#window/ui";
import type { MemorySceneData } from "./engine/frame.ts";
import { MemoryScene, type SceneRequests } from "./engine/memory-scene.ts";

interface TimelineCanvasProps extends SceneRequests {
  data: MemorySceneData;
  active: boolean;
}

/** Holds one scene for as long as it is shown. */
export function TimelineCanvas({ data, active, ...requests }: TimelineCanvasProps) {
  const { t } = useTranslation("memory", { keyPrefix: "memory" });
  const palette = useCanvasPalette();
  const canvas = useRef<HTMLCanvasElement>(null);
  const scene = useRef<MemoryScene>(null);
  const onPick = useEffectEvent(requests.onPick);
  const onShift = useEffectEvent(requests.onShift);
  const onDrill = useEffectEvent(requests.onDrill);

  useEffect(() => {
    const made = new MemoryScene(canvas.current!, { onPick, onShift, onDrill });
    scene.current = made;
    return () => made.destroy();
  }, []);
  useEffect(() => scene.current?.show({ data, palette, isCovered: !active }));

  const periods = data.points.map(({ key, count }) => `${key}: ${t("segments", { count })}`);
  return (
    <canvas
      ref={canvas}
      role="img"
      aria-label={periods.join(", ")}
      data-selected={data.points[data.selIdx]?.key}
      className={classes("absolute inset-0 size-full", !active && "pointer-events-none opacity-30")}
    />
  );
}
