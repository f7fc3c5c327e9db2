import { z } from "zod";
import { AssetClass, Scope } from "#vocabulary";
import { ClusterPlace, NodeDetail, RelationHistory } from "./graph-detail.ts";
import { GraphEdge, GraphMemoryDot, GraphNode, GraphView } from "./graph-items.ts";
import {
  GraphLinkModel,
  GraphLinkPreview,
  GraphLinkResult,
  GraphLinkStatus,
  RejectInferenceResult,
} from "./graph-link.ts";
import { defineRoute, queryInt } from "./route.ts";

const Count = z.int().min(0);

export const GraphResponse = z.object({
  nodes: z.array(GraphNode),
  edges: z.array(GraphEdge),
  memories: z.array(GraphMemoryDot),
  generatedAt: z.string(),
});
export type GraphResponse = z.infer<typeof GraphResponse>;

export const GraphOverviewNode = GraphNode.extend(ClusterPlace.shape);
export type GraphOverviewNode = z.infer<typeof GraphOverviewNode>;

/** Members are counted without the root; fewer shown than there are means that it can be expanded. */
export const GraphCluster = z.object({
  rootId: z.string(),
  memberCount: Count,
  shownCount: Count,
});
export type GraphCluster = z.infer<typeof GraphCluster>;

/** The leading nodes of every cluster within a budget, and the edges among them. */
export const GraphOverviewResponse = GraphResponse.extend({
  nodes: z.array(GraphOverviewNode),
  clusters: z.array(GraphCluster),
  /** Of the whole view, shown or not. */
  total: z.object({ nodes: Count, edges: Count, orphans: Count, shownOrphans: Count }),
  /** Of the whole view; nodes in no cluster don't count. */
  maxDepth: Count,
});
export type GraphOverviewResponse = z.infer<typeof GraphOverviewResponse>;

/** Every member with every edge that touches one; "orphans" gathers the nodes without a root. */
export const GraphClusterResponse = GraphResponse.omit({ generatedAt: true }).extend({
  rootId: z.string(),
  nodes: z.array(GraphOverviewNode),
});
export type GraphClusterResponse = z.infer<typeof GraphClusterResponse>;

export const GraphSearchHit = z.object({
  nodeId: z.string(),
  name: z.string(),
  assetClass: z.enum(AssetClass),
  kind: z.string(),
  /** Higher is better. */
  score: z.number(),
  snippet: z.string(),
  ...ClusterPlace.shape,
});
export type GraphSearchHit = z.infer<typeof GraphSearchHit>;

const view = GraphView.default("knowledge");
/** The largest number of nodes that the overview shows; a cluster is cut out of the same overview. */
const budget = queryInt(5, 3000).default(500);

export const graphRoutes = {
  /** The whole graph, for readers that draw nothing; without `view` nodes of every class. */
  read: defineRoute({
    method: "GET",
    path: "/api/graph",
    query: z.object({ view: GraphView.optional() }),
    response: GraphResponse,
  }),
  overview: defineRoute({
    method: "GET",
    path: "/api/graph/overview",
    query: z.object({ budget, view }),
    response: GraphOverviewResponse,
  }),
  cluster: defineRoute({
    method: "GET",
    path: "/api/graph/clusters/:rootId",
    query: z.object({ budget, view }),
    response: GraphClusterResponse,
  }),
  node: defineRoute({
    method: "GET",
    path: "/api/graph/nodes/:nodeId",
    query: z.object({ view }),
    response: NodeDetail,
  }),
  relationHistory: defineRoute({
    method: "GET",
    path: "/api/graph/relations/:relationId",
    response: RelationHistory,
  }),
  search: defineRoute({
    method: "GET",
    path: "/api/graph/search",
    query: z.object({ q: z.string().min(1), limit: queryInt(1, 50).default(10), view }),
    response: z.object({ hits: z.array(GraphSearchHit) }),
  }),
  /** Name, description and scope stay as the user sets them; `tags` replace all of the node's tags. */
  updateNode: defineRoute({
    method: "PATCH",
    path: "/api/graph/nodes/:nodeId",
    body: z.object({
      name: z.string().optional(),
      description: z.string().optional(),
      tags: z.array(z.string()).optional(),
      scope: Scope.optional(),
      reason: z.string().optional(),
    }),
    response: z.object({
      ok: z.literal(true),
      /** The library's revision; null when only tags changed. */
      revision: z.int().nullable().default(null),
    }),
  }),
  linkPreview: defineRoute({
    method: "GET",
    path: "/api/graph/link/preview",
    response: GraphLinkPreview,
  }),
  linkStatus: defineRoute({
    method: "GET",
    path: "/api/graph/link/status",
    response: GraphLinkStatus,
  }),
  /** Refused when the default engine is no longer the expected one. */
  link: defineRoute({
    method: "POST",
    path: "/api/graph/link",
    beginsWork: true,
    body: z.object({ expectedModel: GraphLinkModel.optional() }),
    response: GraphLinkResult,
  }),
  /** Undoes a link that the graph found, for good. */
  rejectInference: defineRoute({
    method: "POST",
    path: "/api/graph/edges/:edgeId/reject-inference",
    body: z.object({}).default({}),
    response: RejectInferenceResult,
  }),
};
