export type Vector = [x: number, y: number, z: number];

/** The golden angle, in radians. */
const GOLDEN = Math.PI * (3 - Math.sqrt(5));

export const dot = (a: Vector, b: Vector) => a[0] * b[0] + a[1] * b[1] + a[2] * b[2];

const cross = (a: Vector, b: Vector): Vector => [
  a[1] * b[2] - a[2] * b[1],
  a[2] * b[0] - a[0] * b[2],
  a[0] * b[1] - a[1] * b[0],
];

/** A number from 0 to 1 for a text. Texts that differ only at their end lie close together. */
export function hash01(text: string): number {
  let hash = 0;
  for (let index = 0; index < text.length; index++)
    hash = (hash * 31 + text.charCodeAt(index)) % 99991;
  return hash / 99991;
}

/** Like `hash01`, but similar keys are scattered. */
export function rnd(key: string): number {
  const value = Math.sin(hash01(key) * 12.9898 + 78.233) * 43758.5453;
  return value - Math.floor(value);
}

/** One of `count` directions on a Fibonacci sphere, which spreads them evenly from the upper pole down. */
export function fibDir(index: number, count: number, phase = 0): Vector {
  const y = 1 - (2 * (index + 0.5)) / count;
  const radius = Math.sqrt(Math.max(0, 1 - y * y));
  const angle = index * GOLDEN + phase;
  return [radius * Math.cos(angle), y, radius * Math.sin(angle)];
}

/** The mean of some directions; `fallback` when there are none or they cancel out. */
export function centerOf(directions: Vector[], fallback: Vector): Vector {
  let [x, y, z] = [0, 0, 0];
  for (const direction of directions) {
    x += direction[0];
    y += direction[1];
    z += direction[2];
  }
  const length = Math.hypot(x, y, z);
  return length < 1e-6 ? fallback : [x / length, y / length, z / length];
}

/** Cuts directions into wedges around an axis, one wedge of each size. */
export function splitSector(directions: Vector[], axis: Vector, sizes: number[]): Vector[][] {
  const u = centerOf([cross(axis, Math.abs(axis[1]) < 0.9 ? [0, 1, 0] : [1, 0, 0])], axis);
  const v = cross(axis, u);
  const around = directions
    .map((direction) => ({ direction, angle: Math.atan2(dot(direction, v), dot(direction, u)) }))
    .toSorted((a, b) => a.angle - b.angle)
    .map(({ direction }) => direction);
  let end = 0;
  return sizes.map((size) => around.slice(end, (end += size)));
}
