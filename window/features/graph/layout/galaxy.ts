import { centerOf, dot, fibDir, rnd, splitSector, type Vector } from "./directions.ts";
import { separateNodes } from "./separate.ts";

/** The radius of each tree level's shell; deeper levels share the last. */
const SHELLS = [0, 118, 160, 198, 228, 252];
/** The galaxy's height against its width. */
const FLATTEN_Y = 0.82;

export interface LayoutNode {
  id: string;
  /** In the topic hierarchy; 0 for a top-level topic. */
  depth: number;
  /** Outside the hierarchy. */
  orphan: boolean;
  parentId?: string | undefined;
  /** Without one, the node may overlap others. */
  radius?: number;
}

interface Branch {
  node: LayoutNode;
  children: Branch[];
  /** The number of nodes in the subtree. */
  size: number;
}

const collator = new Intl.Collator();
const byId = (a: Branch, b: Branch) => collator.compare(a.node.id, b.node.id);
const largestFirst = (branches: Branch[]) =>
  branches.toSorted((a, b) => b.size - a.size || byId(a, b));

function forestOf(nodes: LayoutNode[]) {
  const branches = new Map(
    nodes.map((node): [string, Branch] => [node.id, { node, children: [], size: 1 }]),
  );
  const roots: Branch[] = [];
  const orphans: Branch[] = [];
  // Deepest first: a child's size is complete when it is added to its parent's.
  for (const branch of [...branches.values()].toSorted((a, b) => b.node.depth - a.node.depth)) {
    const { parentId = "", depth, orphan } = branch.node;
    const parent = branches.get(parentId);
    if (parent && !parent.node.orphan && parent.node.depth < depth) {
      parent.children.push(branch);
      parent.size += branch.size;
    } else (!orphan && depth === 0 ? roots : orphans).push(branch);
  }
  return { roots: largestFirst(roots), orphans: largestFirst(orphans) };
}

const pointAt = ([x, y, z]: Vector, radius: number): Vector =>
  radius ? [x * radius, y * radius * FLATTEN_Y, z * radius] : [0, 0, 0];

/** Takes the direction nearest to `centre` out of the pool. */
function takeNearest(pool: Vector[], centre: Vector): Vector {
  let nearest = 0;
  for (const [index, direction] of pool.entries())
    if (dot(direction, centre) > dot(pool[nearest]!, centre)) nearest = index;
  return pool.splice(nearest, 1)[0]!;
}

/** Each tree owns a wedge of the sphere, each subtree a part of its parent's wedge, one shell farther out. */
function placeTrees(roots: Branch[], memberCount: number, positions: Map<string, Vector>): void {
  const isAlone = roots.length === 1;
  const spread = Math.min(1.08, Math.max(1, 0.8 * Math.sqrt(memberCount / 150)));

  function radiusOf(id: string, level: number): number {
    if (level === 0) return isAlone ? 0 : Math.min(102, 68 + 9 * roots.length);
    const shell = (SHELLS[Math.min(level, 5)]! + (isAlone ? 0 : 22)) * spread;
    return level === 1 ? shell : shell + (rnd(id) - 0.5) * 14;
  }

  function place({ node, children }: Branch, pool: Vector[], axis: Vector, level: number): void {
    const centre = centerOf(pool, axis);
    const taken = level > 0 ? takeNearest(pool, centre) : centre;
    const direction = level >= 2 ? taken : centre;
    positions.set(node.id, pointAt(direction, radiusOf(node.id, level)));
    if (!children.length) return;
    const ordered = largestFirst(children);
    const wedges = splitSector(
      pool,
      direction,
      ordered.map(({ size }) => size),
    );
    for (const [index, child] of ordered.entries())
      place(child, wedges[index]!, direction, level + 1);
  }

  const directions = Array.from({ length: memberCount }, (_, index) => fibDir(index, memberCount));
  const wedges = splitSector(
    directions,
    [0, 1, 0],
    roots.map(({ size }) => size - 1),
  );
  for (const [index, root] of roots.entries())
    place(root, wedges[index]!, fibDir(index, roots.length, 0.45), 0);
}

/** What belongs to no tree floats on a band that begins at `inner`. */
function placeOrphans(orphans: Branch[], inner: number, positions: Map<string, Vector>): void {
  function place({ node, children }: Branch, direction: Vector): void {
    positions.set(node.id, pointAt(direction, inner + rnd(node.id) * 36));
    for (const child of children) place(child, direction);
  }
  for (const [index, orphan] of orphans.entries())
    place(orphan, fibDir(index, orphans.length, 0.8));
}

/** Every node's place around the origin, and the farthest one's distance. The same nodes always get the same places. */
export function layoutGalaxy(nodes: LayoutNode[]): {
  positions: Map<string, Vector>;
  radius: number;
} {
  const { roots, orphans } = forestOf(nodes);
  const memberCount = roots.reduce((sum, { size }) => sum + size - 1, 0);
  const positions = new Map<string, Vector>();
  placeTrees(roots, memberCount, positions);
  placeOrphans(orphans, memberCount ? 248 : 142, positions);

  const rootIds = new Set(roots.map(({ node }) => node.id));
  const rootWeight = roots.length > 1 ? 0.2 : 0;
  const radii = new Map(nodes.map(({ id, radius = 0 }) => [id, radius]));
  separateNodes(positions, radii, (id) => (rootIds.has(id) ? rootWeight : 1));
  const radius = positions
    .values()
    .reduce((most, point) => Math.max(most, Math.hypot(...point)), 0);
  return { positions, radius };
}
