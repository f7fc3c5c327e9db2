import { useEffect, useEffectEvent, useRef, type KeyboardEvent } from "react";
import { useTranslation } from "react-i18next";
import { stageKeys, useCanvasPalette } from "#window/canvas";
import { classes } from "#window/ui";
import type { MemorySceneData } from "./engine/frame.ts";
import { MemoryScene, type SceneRequests } from "./engine/memory-scene.ts";

interface TimelineCanvasProps extends SceneRequests {
  data: MemorySceneData;
  active: boolean;
  takesKeys: boolean;
  hasCard: boolean;
  /** Selects the neighbouring period. */
  onStep: (direction: -1 | 1) => void;
  /** Closes the card. */
  onClose: () => void;
}

/** Holds one scene for as long as it is shown. By keyboard it is a slider whose value is the selected period. */
export function TimelineCanvas({
  data,
  active,
  takesKeys,
  hasCard,
  onStep,
  onClose,
  ...requests
}: TimelineCanvasProps) {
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
  useEffect(() => scene.current?.show({ data, palette, isCovered: !active, hasCard }));

  const { key } = data.points[data.selIdx]!;
  function press(event: KeyboardEvent): void {
    const action = {
      ArrowLeft: () => onStep(-1),
      ArrowRight: () => onStep(1),
      PageUp: () => requests.onPick({ type: "direction", direction: -1 }),
      PageDown: () => requests.onPick({ type: "direction", direction: 1 }),
      ArrowDown: () => requests.onDrill(key),
      Enter: () => requests.onPick({ type: "point", index: data.selIdx, key }),
      Escape: onClose,
    }[event.key];
    if (!action || event.altKey) return;
    event.preventDefault();
    action();
  }

  const periods = data.points.map(
    (point) => `${point.name}: ${t("segments", { count: point.count })}`,
  );
  return (
    // The ring stays where it is when the canvas moves aside for a card.
    <div className="absolute inset-0 overflow-hidden rounded-[14px] -outline-offset-6 outline-accent has-focus-visible:outline-2">
      <canvas
        {...stageKeys}
        ref={canvas}
        role="slider"
        aria-label={periods.join(", ")}
        aria-valuemin={0}
        aria-valuemax={data.points.length - 1}
        aria-valuenow={data.selIdx}
        aria-valuetext={periods[data.selIdx]}
        data-selected={key}
        tabIndex={takesKeys ? 0 : undefined}
        className={classes(
          "size-full outline-none transition-[translate] duration-300 motion-reduce:transition-none",
          // A second click may follow the one that opened the card.
          hasCard && "delay-500",
          !active && "pointer-events-none opacity-30",
        )}
        onKeyDown={press}
      />
    </div>
  );
}
