import type { GraphEdge, GraphNode } from "#api";
import { compareTexts } from "#text";

export type LaidNode = Pick<GraphNode, "nodeId" | "assetClass" | "contactCount" | "cluster">;
export type LaidEdge = Pick<GraphEdge, "fromNodeId" | "toNodeId" | "relation" | "family">;

/** The depth of a node that belongs to no cluster. */
export const ORPHAN_DEPTH = 99;

/** Where a node hangs. A root names itself as its cluster; an orphan has none. */
export type Place = { clusterId: string | null; depth: number };

/** The nodes of a view, divided into clusters that each hang from a root. */
export type Clusters = {
  rootIds: string[];
  /** Of the nodes that are in a cluster. */
  places: Map<string, Place>;
  /** Each root's members, and under null the orphans: the shallowest, most used and best connected first. */
  members: Map<string | null, string[]>;
};

/** Clusters follow the topics where the view has any; else they grow around the best connected entities. */
export function findClusters(
  nodes: readonly LaidNode[],
  edges: readonly LaidEdge[],
  maxRoots = 24,
): Clusters {
  const growth = new Growth(nodes, edges);
  const hasTopics =
    edges.some(({ family }) => family === "parent") ||
    nodes.some(({ cluster }) => cluster?.tier === "mid");
  if (hasTopics) growth.alongTopics();
  else growth.aroundEntities(maxRoots);
  return { rootIds: growth.rootIds, places: growth.places, members: growth.members() };
}

class Growth {
  readonly rootIds: string[] = [];
  readonly places = new Map<string, Place>();
  readonly #nodes: Map<string, LaidNode>;
  readonly #edges: LaidEdge[];
  readonly #neighbors = new Map<string, string[]>();

  constructor(nodes: readonly LaidNode[], edges: readonly LaidEdge[]) {
    this.#nodes = new Map(nodes.map((node) => [node.nodeId, node]));
    this.#edges = edges.filter(
      ({ fromNodeId: from, toNodeId: to }) =>
        from !== to && this.#nodes.has(from) && this.#nodes.has(to),
    );
    for (const { fromNodeId, toNodeId } of this.#edges) {
      this.#neighbors.getOrInsert(fromNodeId, []).push(toNodeId);
      this.#neighbors.getOrInsert(toNodeId, []).push(fromNodeId);
    }
  }

  /** Only the topics' own edges are followed: no other link draws a node into a cluster. */
  alongTopics(): void {
    const children = new Map<string, string[]>();
    for (const { family, fromNodeId, toNodeId } of this.#edges) {
      if (family === "parent" && this.#isTopic(fromNodeId)) {
        children.getOrInsert(fromNodeId, []).push(toNodeId);
      }
    }
    for (const ids of children.values()) ids.sort(compareTexts);
    const hasParent = new Set([...children.values()].flat());
    this.#spread(this.#plant(this.#topicIds().filter((id) => !hasParent.has(id))), children);
  }

  aroundEntities(maxRoots: number): void {
    const topicOf = this.#memberships();
    const connected = [...this.#neighbors.keys()].toSorted(
      (a, b) =>
        this.#degree(b) - this.#degree(a) ||
        this.#contact(b) - this.#contact(a) ||
        compareTexts(a, b),
    );
    const leading = connected
      .filter((id) => this.#nodes.get(id)!.assetClass === "entity" && !topicOf.has(id))
      .slice(0, Math.max(1, maxRoots));
    const queue = this.#plant([...leading, ...this.#topicIds()]);
    for (const id of [...topicOf.keys()].toSorted(compareTexts)) {
      this.places.set(id, { clusterId: topicOf.get(id)!, depth: 1 });
      queue.push(id);
    }
    this.#spread(queue, this.#neighbors);
    // What no root has reached gets a root of its own.
    for (const id of connected) {
      if (!this.places.has(id)) this.#spread(this.#plant([id]), this.#neighbors);
    }
  }

  members(): Clusters["members"] {
    const ranked = [...this.#nodes.keys()]
      .map((id) => ({ id, clusterId: null, depth: ORPHAN_DEPTH, ...this.places.get(id) }))
      .filter(({ id, clusterId }) => id !== clusterId)
      .toSorted(
        (a, b) =>
          a.depth - b.depth ||
          this.#contact(b.id) - this.#contact(a.id) ||
          this.#degree(b.id) - this.#degree(a.id) ||
          compareTexts(a.id, b.id),
      );
    const members: Clusters["members"] = new Map();
    for (const { id, clusterId } of ranked) members.getOrInsert(clusterId, []).push(id);
    return members;
  }

  /** A member of several topics keeps the one with the smallest id. */
  #memberships(): Map<string, string> {
    const topicOf = new Map<string, string>();
    for (const { relation, fromNodeId: member, toNodeId: topic } of this.#edges) {
      if (relation !== "member_of_cluster" || !this.#isTopic(topic) || this.#isTopic(member))
        continue;
      if (topic < topicOf.getOrInsert(member, topic)) topicOf.set(member, topic);
    }
    return topicOf;
  }

  #plant(rootIds: string[]): string[] {
    for (const id of rootIds) {
      this.rootIds.push(id);
      this.places.set(id, { clusterId: id, depth: 0 });
    }
    return rootIds;
  }

  /** Breadth first: a node belongs to the cluster whose wave reaches it first. */
  #spread(queue: string[], next: ReadonlyMap<string, string[]>): void {
    for (const id of queue) {
      const { clusterId, depth } = this.places.get(id)!;
      for (const reached of next.get(id) ?? []) {
        if (this.places.has(reached)) continue;
        this.places.set(reached, { clusterId, depth: depth + 1 });
        queue.push(reached);
      }
    }
  }

  #topicIds(): string[] {
    return [...this.#nodes.keys()].filter((id) => this.#isTopic(id)).toSorted(compareTexts);
  }

  #isTopic(id: string): boolean {
    return this.#nodes.get(id)!.assetClass === "nav";
  }

  #degree(id: string): number {
    return this.#neighbors.get(id)?.length ?? 0;
  }

  #contact(id: string): number {
    return this.#nodes.get(id)!.contactCount;
  }
}

/**
 * The nodes that an overview of so many draws: the roots, then an equal share of every cluster and of the
 * orphans. What a small group leaves of its share goes to the larger ones.
 */
export function chooseShown({ rootIds, members }: Clusters, budget: number) {
  const shownIds = new Set(rootIds.slice(0, budget));
  const quotas = new Map<string | null, number>();
  let left = Math.max(0, budget - rootIds.length);
  const groups = [...members].toSorted(
    ([a, ofA], [b, ofB]) => ofA.length - ofB.length || String(a).localeCompare(String(b)),
  );
  for (const [served, [rootId, ids]] of groups.entries()) {
    const quota = Math.min(ids.length, Math.floor(left / (groups.length - served)));
    left -= quota;
    quotas.set(rootId, quota);
    for (const id of ids.slice(0, quota)) shownIds.add(id);
  }
  return { shownIds, quotas };
}
