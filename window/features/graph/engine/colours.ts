import type { CanvasPalette } from "#window/canvas";
import type { EngineNode } from "./items.ts";

/** The side of a glow's image, in pixels. */
const GLOW_SIZE = 128;
/** The kinds of entity, in the order of the colours they take. */
const ENTITY_KINDS = ["person", "org", "project", "concept"] as const;

export function nodeColor(
  { kind, entityKind, dim }: EngineNode,
  { dimc, accent }: CanvasPalette,
): string {
  if (kind !== "entity") return dimc[dim];
  return dimc[ENTITY_KINDS.findIndex((known) => known === entityKind)] ?? accent;
}

/** Red, green, blue and alpha of "#rrggbb", "rgb(…)" or "rgba(…)"; white for anything else. */
function parseColor(color: string): number[] {
  const hex = /^#(..)(..)(..)$/
    .exec(color)
    ?.slice(1)
    .map((pair) => parseInt(pair, 16));
  const [red = 255, green = 255, blue = 255, alpha = 1] =
    hex ?? /^rgba?\((.+)\)$/.exec(color)?.[1]?.split(",").map(Number) ?? [];
  return [red, green, blue, alpha];
}

export function mixColor(from: string, to: string, share: number): string {
  if (share <= 0 || share >= 1) return share <= 0 ? from : to;
  const target = parseColor(to);
  const mixed = parseColor(from).map((value, index) =>
    (value + (target[index]! - value) * share).toFixed(index < 3 ? 0 : 3),
  );
  return `rgba(${mixed.join(",")})`;
}

const sprites = {
  light: new Map<string, HTMLCanvasElement>(),
  dark: new Map<string, HTMLCanvasElement>(),
};

/** A colour's glow, drawn once and then only scaled. */
export function glowSprite(color: string, mode: CanvasPalette["mode"]): HTMLCanvasElement {
  const known = sprites[mode].get(color);
  if (known) return known;
  const sprite = Object.assign(document.createElement("canvas"), {
    width: GLOW_SIZE,
    height: GLOW_SIZE,
  });
  const context = sprite.getContext("2d")!;
  const middle = GLOW_SIZE / 2;
  const gradient = context.createRadialGradient(middle, middle, 0, middle, middle, middle);
  gradient.addColorStop(0, mode === "light" ? `${color}55` : color);
  if (mode === "light") gradient.addColorStop(0.55, `${color}22`);
  gradient.addColorStop(1, mode === "light" ? `${color}00` : "transparent");
  context.fillStyle = gradient;
  context.fillRect(0, 0, GLOW_SIZE, GLOW_SIZE);
  sprites[mode].set(color, sprite);
  return sprite;
}
