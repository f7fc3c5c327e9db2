/*
 * Picks the one card that stands for the current selection and hands it its callbacks. An edge id
 * goes first: the edge is taken from the scene, else from the whole graph, and until it is found
 * the selected node's card shows instead. An entity gets its profile, while other nodes get a card
 * that can expand a cluster and open relations as edges.
 */
import { useQuery } from "@tanstack/react-query";
import type { GraphNode } from "#api";
import { EntityProfileCard, graphQuery, type EntityLinks } from "#window/memory";
import type { Scene } from "../data/to-scene.ts";
import type { Galaxy } from "../data/use-galaxy.ts";
import type { EngineNode } from "../engine/items.ts";
import { GraphEdgeCard } from "./edge-card.tsx";
import { NodeCard } from "./node-card.tsx";
import type { Expansion } from "./related-list.tsx";
import { drawnEdgeId } from "./related.ts";

/** The ways from a card to the rest of the workspace. */
export interface CardLinks extends EntityLinks {
  onOpenAgent: (sessionId: string) => void;
}

/** An edge with the names of its ends. One that is not loaded is looked up among nodes of every class: it may lead to a person. */
function useEdge(scene: Scene | undefined, edgeId: string | undefined) {
  const loaded = scene?.edgeById.get(edgeId ?? "");
  const { data: whole } = useQuery({
    ...graphQuery(),
    staleTime: 15_000,
    enabled: Boolean(edgeId) && !loaded,
  });
  // An empty or missing id ends at the check below. An edge that neither source holds gives
  // undefined as well.
  const edge = edgeId && (loaded ?? whole?.edges.find((other) => other.edgeId === edgeId));
  if (!edge) return undefined;
  // An end that neither the scene nor the whole graph knows goes by its bare id.
  const nameOf = (id: string) =>
    (scene?.byId.get(id) ?? whole?.nodes.find(({ nodeId }) => nodeId === id))?.name ?? id;
  return { edge, fromName: nameOf(edge.fromNodeId), toName: nameOf(edge.toNodeId) };
}

/** Only topics and the roots of clusters can be expanded. */
function expansionOf(node: GraphNode, galaxy: Galaxy, shown: EngineNode[]): Expansion | undefined {
  const toggle = galaxy.expansionOf(node.nodeId);
  if (node.assetClass !== "nav") {
    const cluster = galaxy.overview.data?.clusters.find(({ rootId }) => rootId === node.nodeId);
    return cluster && { ...cluster, ...toggle };
  }
  // These are the direct children over all loaded parent links, not just the visible ones. If 5
  // are loaded and 3 of them drawn, shownCount is 3.
  const members = new Set(
    galaxy.scene?.edgeById
      .values()
      .filter(({ family, fromNodeId }) => family === "parent" && fromNodeId === node.nodeId)
      .map(({ toNodeId }) => toNodeId),
  );
  const shownCount = shown.filter(({ id }) => members.has(id)).length;
  // A stored count of 0 is kept, as only a missing one falls back to the loaded children.
  return { memberCount: node.cluster?.memberCount ?? members.size, shownCount, ...toggle };
}

interface SelectionCardProps {
  galaxy: Galaxy;
  shown: EngineNode[];
  edgeId: string | undefined;
  links: CardLinks;
  onOpenEdge: (edgeId: string) => void;
  onClose: () => void;
}

/** The card of the selected edge, entity or node. */
export function SelectionCard({
  galaxy,
  shown,
  edgeId,
  links,
  onOpenEdge,
  onClose,
}: SelectionCardProps) {
  const { scene, selected } = galaxy;
  // This calls a hook, so it must run before any of the returns below, even without an edge id.
  const edge = useEdge(scene, edgeId);
  if (edge) return <GraphEdgeCard {...links} {...edge} onClose={onClose} />;
  if (!selected) return null;
  if (selected.assetClass === "entity")
    return (
      <EntityProfileCard
        key={selected.nodeId}
        {...links}
        entityId={selected.nodeId}
        knownName={selected.name}
        onClose={onClose}
      />
    );
  return (
    <NodeCard
      key={selected.nodeId}
      {...links}
      node={selected}
      expand={expansionOf(selected, galaxy, shown)}
      nodeVM={(id) => scene?.vmById.get(id)}
      onOpenRelation={(via) =>
        onOpenEdge(drawnEdgeId(selected.nodeId, via, scene?.edgeById.values() ?? []))
      }
      onClose={onClose}
    />
  );
}
