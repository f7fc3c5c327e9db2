import { InSight, Picture } from "#window/ui";

/** Each scene's size in its own pixels, and where its artwork is. */
const SCENES = {
  kite: { width: 460, height: 560, load: () => import("./artwork/kite.ts") },
  offline: { width: 360, height: 460, load: () => import("./artwork/offline.ts") },
  "empty-box": { width: 380, height: 460, load: () => import("./artwork/empty-box.ts") },
  working: { width: 340, height: 460, load: () => import("./artwork/working.ts") },
};

export interface StateProps {
  /** False while something covers the state: its picture then rests. */
  active?: boolean;
}

interface StatePictureProps extends StateProps {
  scene: keyof typeof SCENES;
  /** The size of the box on the screen, in pixels. */
  box?: { width: number; height: number };
  scale?: number;
}

/** A state's scene in the middle of a box that has its size before the artwork arrives. */
export function StatePicture({
  scene,
  box = { width: 300, height: 300 },
  scale = 0.42,
  active = true,
}: StatePictureProps) {
  const { width, height, load } = SCENES[scene];
  const place = { left: (box.width - width) / 2, top: (box.height - height) / 2, width, height };
  return (
    <div
      aria-hidden
      data-picture={scene}
      className="pointer-events-none relative shrink-0 contain-strict"
      style={box}
    >
      <div className="absolute" style={{ ...place, scale }}>
        <InSight when={active}>
          <Picture key={scene} load={load} />
        </InSight>
      </div>
    </div>
  );
}
