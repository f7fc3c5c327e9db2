import { memo, useEffect, useId, useLayoutEffect, useRef, useState } from "react";
import type { Artwork, Layer } from "./artwork.ts";
import { followClock } from "./clock.ts";
import { useInSight } from "./in-sight.tsx";
import { poserOf } from "./poser.ts";

/** Gives a drawing's ids a prefix, so that two pictures on a page never share a gradient. */
const withPrefix = (drawing: string, uid: string) =>
  drawing.replace(/ id="|url\(#|href="#/g, (start) => `${start}${uid}-`);

const Layers = memo(function Layers({ layers, uid }: { layers: Layer[]; uid: string }) {
  return layers.map((layer, index) => {
    const [left, top, width, height] = layer.box;
    return (
      <span
        key={index}
        data-part={layer.part}
        style={{
          position: "absolute",
          left,
          top,
          width,
          height,
          opacity: layer.opacity,
          color: layer.color,
          transformOrigin: layer.pivot,
          overflow: layer.clips ? "hidden" : undefined,
        }}
      >
        {layer.drawing && (
          <span
            className="absolute inset-0 *:size-full *:overflow-visible"
            dangerouslySetInnerHTML={{ __html: withPrefix(layer.drawing, uid) }}
          />
        )}
        {layer.layers && <Layers layers={layer.layers} uid={uid} />}
      </span>
    );
  });
});

interface PictureProps {
  /** Fetches the artwork, once. Give the picture another key to show another one. */
  load: () => Promise<{ artwork: Artwork }>;
  /** Shows the artwork's still pose instead of its motion. */
  still?: boolean;
}

/** Draws an artwork from its parent's top left corner, and moves it while it can be seen. */
export function Picture({ load, still = false }: PictureProps) {
  const [artwork, setArtwork] = useState<Artwork>();
  const uid = `km${useId().replace(/[^a-z\d]/gi, "")}`;
  const root = useRef<HTMLSpanElement>(null);
  const timeZero = useRef<number>(undefined);
  const isInSight = useInSight();

  useEffect(() => {
    // A picture is decoration: when it can't be loaded, its box stays empty.
    load().then(
      (loaded) => setArtwork(loaded.artwork),
      () => {},
    );
  }, [load]);

  useLayoutEffect(() => {
    if (!artwork || !root.current) return undefined;
    const pose = poserOf(root.current);
    if (still) return pose(artwork.still ?? {});
    if (timeZero.current === undefined) pose(artwork.posesAt(0));
    if (!isInSight) return undefined;
    return followClock((now) => pose(artwork.posesAt(now - (timeZero.current ??= now))));
  }, [artwork, still, isInSight]);

  return (
    <span ref={root} className="pointer-events-none">
      {/* Drawn anew when the motion is switched off, so that nothing stays where it happened to be. */}
      {artwork && <Layers key={String(still)} layers={artwork.layers} uid={uid} />}
    </span>
  );
}
