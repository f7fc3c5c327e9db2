import { fibDir, hash01, type Vector } from "./directions.ts";

/** Two spheres stay (ra + rb) × SEPARATE_FACTOR + SEPARATE_PAD apart. */
const SEPARATE_FACTOR = 1.6;
const SEPARATE_PAD = 2;
/** The most passes that are made. */
const SEPARATE_ITERS = 40;

/**
 * Sorts points (x, y, z, x, y, z, …) into a uniform grid with an empty border. The points of cell
 * `c` are `members[starts[c]]` up to `members[starts[c + 1]]`; cells along z have consecutive numbers.
 */
function gridOf(points: Float64Array, cellSize: number) {
  const reach =
    Math.ceil(points.reduce((most, value) => Math.max(most, Math.abs(value)), 0) / cellSize) + 1;
  const side = 2 * reach + 1;
  const along = (index: number) => Math.floor(points[index]! / cellSize) + reach;
  const cells = new Int32Array(points.length / 3).map(
    (_, point) => (along(3 * point) * side + along(3 * point + 1)) * side + along(3 * point + 2),
  );
  const starts = new Int32Array(side ** 3 + 1);
  for (const cell of cells) starts[cell]!++;
  for (let cell = 1; cell < starts.length; cell++) starts[cell]! += starts[cell - 1]!;
  const members = new Int32Array(cells.length);
  for (let point = cells.length - 1; point >= 0; point--) members[--starts[cells[point]!]!] = point;
  return { side, cells, starts, members };
}

interface Spheres {
  ids: string[];
  points: Float64Array;
  radii: Float64Array;
  weights: Float64Array;
}

/** Adds to `moves` what takes two overlapping spheres apart, shared by their weights. */
function push(
  { ids, points, weights }: Spheres,
  a: number,
  b: number,
  touch: number,
  moves: Float64Array,
): void {
  let x = points[3 * b]! - points[3 * a]!;
  let y = points[3 * b + 1]! - points[3 * a + 1]!;
  let z = points[3 * b + 2]! - points[3 * a + 2]!;
  const distance = Math.sqrt(x * x + y * y + z * z);
  const coincide = distance < 1e-6;
  if (coincide) [x, y, z] = fibDir(Math.floor(97 * hash01(`${ids[a]}|${ids[b]}`)), 97);
  const share = (touch - distance) / (weights[a]! + weights[b]! || 1) / (coincide ? 1 : distance);
  const shareA = share * weights[a]!;
  const shareB = share * weights[b]!;
  moves[3 * a]! -= x * shareA;
  moves[3 * a + 1]! -= y * shareA;
  moves[3 * a + 2]! -= z * shareA;
  moves[3 * b]! += x * shareB;
  moves[3 * b + 1]! += y * shareB;
  moves[3 * b + 2]! += z * shareB;
}

/** One pass: the moves of all spheres, or null when no two overlap. */
function movesOf(spheres: Spheres, cellSize: number): Float64Array | null {
  const { points, radii } = spheres;
  const { side, cells, starts, members } = gridOf(points, cellSize);
  let moves: Float64Array | null = null;
  for (let a = 0; a < cells.length; a++) {
    const ax = points[3 * a]!;
    const ay = points[3 * a + 1]!;
    const az = points[3 * a + 2]!;
    // The 27 cells around a sphere are nine rows of three.
    for (let row = 0; row < 9; row++) {
      const middle = cells[a]! + ((Math.floor(row / 3) - 1) * side + (row % 3) - 1) * side;
      for (let at = starts[middle - 1]!, end = starts[middle + 2]!; at < end; at++) {
        const b = members[at]!;
        if (b <= a) continue;
        const x = points[3 * b]! - ax;
        const y = points[3 * b + 1]! - ay;
        const z = points[3 * b + 2]! - az;
        const touch = (radii[a]! + radii[b]!) * SEPARATE_FACTOR + SEPARATE_PAD;
        if (x * x + y * y + z * z < touch * touch)
          push(spheres, a, b, touch, (moves ??= new Float64Array(points.length)));
      }
    }
  }
  return moves;
}

/** Moves the positions until no two spheres overlap. A sphere of weight 0 stays where it is. */
export function separateNodes(
  positions: Map<string, Vector>,
  radii: Map<string, number>,
  weightOf: (id: string) => number = () => 1,
): void {
  const ids = [...positions.keys()].filter((id) => radii.get(id)).toSorted();
  if (ids.length < 2) return;
  const spheres = {
    ids,
    points: Float64Array.from(ids.flatMap((id) => positions.get(id)!)),
    radii: Float64Array.from(ids, (id) => radii.get(id)!),
    weights: Float64Array.from(ids, (id) => weightOf(id)),
  };
  const { points } = spheres;
  const cellSize =
    2 * spheres.radii.reduce((a, b) => Math.max(a, b)) * SEPARATE_FACTOR + SEPARATE_PAD;
  for (let pass = 0; pass < SEPARATE_ITERS; pass++) {
    const moves = movesOf(spheres, cellSize);
    if (!moves) break;
    for (let index = 0; index < points.length; index++) points[index]! += moves[index]!;
  }
  for (const [index, id] of ids.entries())
    positions.set(id, [points[3 * index]!, points[3 * index + 1]!, points[3 * index + 2]!]);
}
