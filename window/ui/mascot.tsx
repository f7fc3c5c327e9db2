import { Bird, CloudAlert, WifiOff } from "lucide-react";

const scenes = { idle: Bird, empty: Bird, error: CloudAlert, network: WifiOff };
export type MascotScene = keyof typeof scenes;

interface MascotProps {
  /** Height in pixels. */
  size?: number;
  variant?: MascotScene;
  /** What it says to those who don't see it. */
  title?: string;
}

/** The program's companion, drawn as a plain sign for each scene. */
export function Mascot({ size = 28, variant = "idle", title = "kestrilon" }: MascotProps) {
  const Scene = scenes[variant];
  return (
    <Scene
      role="img"
      aria-label={title}
      size={size}
      strokeWidth={1.5}
      absoluteStrokeWidth
      className="shrink-0 text-hint"
    />
  );
}
