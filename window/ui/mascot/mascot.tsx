import { useSyncExternalStore } from "react";
import { reducedMotion } from "#window/lib";
import { Picture } from "./picture.tsx";

/** Each scene's size in its own pixels, and where its artwork is. */
export const SCENE = {
  idle: { width: 300, height: 430, load: () => import("./scenes/idle.ts") },
  loading: { width: 340, height: 460, load: () => import("./scenes/loading.ts") },
  done: { width: 300, height: 430, load: () => import("./scenes/done.ts") },
  error: { width: 300, height: 460, load: () => import("./scenes/error.ts") },
  empty: { width: 380, height: 460, load: () => import("./scenes/empty.ts") },
  kite: { width: 460, height: 560, load: () => import("./scenes/kite.ts") },
  receiving: { width: 400, height: 460, load: () => import("./scenes/receiving.ts") },
  network: { width: 360, height: 460, load: () => import("./scenes/network.ts") },
  peeking: { width: 360, height: 460, load: () => import("./scenes/peeking.ts") },
};
export type MascotScene = keyof typeof SCENE;

function followReducedMotion(onChange: () => void) {
  const query = reducedMotion();
  query?.addEventListener("change", onChange);
  return () => query?.removeEventListener("change", onChange);
}

interface MascotProps {
  /** Height in pixels. */
  size?: number;
  variant?: MascotScene;
  /** The name for assistive technology. */
  title?: string;
  /** Stands still even where the system allows motion. */
  still?: boolean;
}

/** The program's character in one of its scenes. Props and marks may reach past its box. */
export function Mascot({ size = 28, variant = "idle", title = "kestrilon", still }: MascotProps) {
  const { width, height, load } = SCENE[variant];
  const scale = size / height;
  const isReduced = useSyncExternalStore(followReducedMotion, () => reducedMotion()?.matches);
  return (
    <span
      role="img"
      aria-label={title}
      data-mascot={variant}
      className="relative inline-block shrink-0 align-middle leading-0"
      style={{ width: Math.round(width * scale), height: size }}
    >
      <span className="absolute top-0 left-0 origin-top-left" style={{ width, height, scale }}>
        <Picture key={variant} load={load} still={still || isReduced} />
      </span>
    </span>
  );
}
