/*
 * Divides a finished graph into clusters once and cuts the overview, single clusters and search
 * hits from that one layout. The constructor does the costly work, and the methods only read its
 * results, so an instance can serve many requests. Only `search` touches the store, and it keeps
 * just the hits that the view holds.
 */
import type {
  GraphClusterResponse,
  GraphNode,
  GraphOverviewResponse,
  GraphResponse,
  GraphSearchHit,
} from "#api";
import { endOfPlainSearch, plainPhrase, tokenizeQuery, type SqliteStoreImpl } from "#store";
import { chooseShown, findClusters, ORPHAN_DEPTH, type Clusters, type Place } from "./clusters.ts";
import { joins } from "./view.ts";

/** Stands for the nodes without a cluster where a root's id is expected. */
const ORPHANS = "orphans";

/** A view of the graph with its clusters, from which the window's answers are cut. */
export class LaidView {
  readonly graph: GraphResponse;
  readonly #nodes: Map<string, GraphNode>;
  readonly #clusters: Clusters;

  constructor(graph: GraphResponse) {
    this.graph = graph;
    this.#nodes = new Map(graph.nodes.map((node) => [node.nodeId, node]));
    // The default limit of 24 roots applies. It bounds the leading entities only: topics and
    // components that nothing reached can add more roots.
    this.#clusters = findClusters(graph.nodes, graph.edges);
  }

  node(nodeId: string): GraphNode | undefined {
    return this.#nodes.get(nodeId);
  }

  placeOf(nodeId: string): Place {
    // An id that the view doesn't know gets the same place as an orphan, which lets `nodeDetail`
    // ask for any node.
    return this.#clusters.places.get(nodeId) ?? { clusterId: null, depth: ORPHAN_DEPTH };
  }

  overview(budget: number): GraphOverviewResponse {
    const { nodes, edges, generatedAt } = this.graph;
    // `places` has no orphans, so `maxDepth` below isn't raised to ORPHAN_DEPTH by them. A root
    // without members has no entry in `members` or `quotas`, hence the zeros.
    const { rootIds, members, places } = this.#clusters;
    // With a budget below the number of roots, some roots aren't drawn, yet `clusters` still lists
    // them all.
    const { shownIds, quotas } = chooseShown(this.#clusters, budget);
    return {
      nodes: this.#placed(shownIds),
      edges: edges.filter(joins(shownIds)),
      memories: [],
      clusters: rootIds.map((rootId) => ({
        rootId,
        memberCount: members.get(rootId)?.length ?? 0,
        shownCount: quotas.get(rootId) ?? 0,
      })),
      total: {
        nodes: nodes.length,
        edges: edges.length,
        orphans: members.get(null)?.length ?? 0,
        shownOrphans: quotas.get(null) ?? 0,
      },
      maxDepth: places.values().reduce((deepest, { depth }) => Math.max(deepest, depth), 0),
      generatedAt,
    };
  }

  /** A topic with all below it, a root with its members, or the orphans. Null for any other id. */
  cluster(rootId: string): GraphClusterResponse | null {
    const ids = this.#clusterIds(rootId);
    if (!ids) return null;
    // One end inside is enough, so an edge may lead to a node that isn't in `nodes`.
    const edges = this.graph.edges.filter(
      ({ fromNodeId, toNodeId }) => ids.has(fromNodeId) || ids.has(toNodeId),
    );
    return { rootId, nodes: this.#placed(ids), edges, memories: [] };
  }

  /**
   * A limit of 20 asks the index for 200 hits, and a limit of 80 for 500 instead of 800.
   */
  search(store: SqliteStoreImpl, query: string, limit: number): GraphSearchHit[] {
    // More than wanted, since the index also knows the nodes of the other view.
    const options = { limit: Math.min(500, limit * 10), end: endOfPlainSearch() };
    const phrase = plainPhrase(query);
    const { items } = phrase
      ? store.search.plain("node", phrase, options)
      : store.search.nodes(tokenizeQuery(query.trim()), options);
    // The score is only the rank turned round: of 30 items the first gets 30 and the last 1. Ranks
    // count items that the view lacks, so scores may have gaps.
    const hits = items.flatMap(({ id }, position) => {
      const node = this.#nodes.get(id);
      if (!node) return [];
      const { nodeId, name, assetClass, kind, description } = node;
      const found = { score: items.length - position, snippet: description.split("\n", 1)[0]! };
      return { nodeId, name, assetClass, kind, ...found, ...this.placeOf(id) };
    });
    // Cut only after foreign nodes are dropped, or they would use up the limit.
    return hits.slice(0, limit);
  }

  #clusterIds(rootId: string): Set<string> | null {
    const { members } = this.#clusters;
    if (rootId === ORPHANS) return new Set(members.get(null));
    // Topics come before the root check because a topic below another is no root but can still be
    // opened. Its subtree may include nodes placed elsewhere: if T1 and T2 both hold a, a is
    // placed under T1 but appears in both answers.
    if (this.#nodes.get(rootId)?.assetClass === "nav") return this.#subtree(rootId);
    const isRoot = this.placeOf(rootId).clusterId === rootId;
    return isRoot ? new Set(members.get(rootId)).add(rootId) : null;
  }

  #subtree(topicId: string): Set<string> {
    const parentEdges = this.graph.edges.filter(({ family }) => family === "parent");
    const below = Map.groupBy(parentEdges, ({ fromNodeId }) => fromNodeId);
    const ids = new Set([topicId]);
    // A Set's loop also visits ids added while it runs, so this descends through all levels.
    // Adding a known id changes nothing, so a cycle ends.
    for (const id of ids) for (const { toNodeId } of below.get(id) ?? []) ids.add(toNodeId);
    return ids;
  }

  /**
   * Keeps the order of the graph, not of `ids`, and copies each node so that the kept graph stays
   * unchanged.
   */
  #placed(ids: ReadonlySet<string>) {
    return this.graph.nodes
      .filter(({ nodeId }) => ids.has(nodeId))
      .map((node) => ({ ...node, ...this.placeOf(node.nodeId) }));
  }
}
