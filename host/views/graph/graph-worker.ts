/*
 * Maps each question about the graph to a handler that reads the store and encodes the answer as
 * JSON bytes. Most handlers go through `keptView`, so questions about the same view can share one
 * layout.
 */
import type { Questions } from "#threads";
import { jsonBytes } from "../json-bytes.ts";
import { entityProfile } from "./entity-profile.ts";
import { keptView, type ViewRequest } from "./kept-views.ts";
import { nodeDetail } from "./node-detail.ts";
import { graphReviews } from "./reviews.ts";
import { openedNode } from "./shown.ts";
import { readGraphView } from "./view.ts";

/** Each answers with the finished JSON, or with null where there is no such thing. */
export const questions = {
  // A null request reads the graph afresh and neither uses nor fills the kept views.
  graph: (store, request: ViewRequest | null) =>
    jsonBytes(request ? keptView(store, request).graph : readGraphView(store)),

  overview: (store, request: ViewRequest, budget: number) =>
    jsonBytes(keptView(store, request).overview(budget)),

  cluster(store, request: ViewRequest, rootId: string) {
    // An id that names no cluster gives null, which is passed on unencoded.
    const cluster = keptView(store, request).cluster(rootId);
    return cluster && jsonBytes(cluster);
  },

  search: (store, request: ViewRequest, query: string, limit: number) =>
    jsonBytes({ hits: keptView(store, request).search(store, query, limit) }),

  node(store, request: ViewRequest, nodeId: string) {
    // Taken before the node is read, so the record is no older than the view whose degree and
    // place it is joined with.
    const view = keptView(store, request);
    const node = openedNode(store, nodeId);
    return node && jsonBytes(nodeDetail(store, node, view));
  },

  entity(store, request: ViewRequest, entityId: string) {
    const view = keptView(store, request);
    const node = openedNode(store, entityId);
    // A node of another asset class is answered with null, just like a missing one.
    return node?.assetClass === "entity" ? jsonBytes(entityProfile(store, node, view)) : null;
  },

  reviews: (store, query: Parameters<typeof graphReviews>[1]) =>
    jsonBytes(graphReviews(store, query)),
} satisfies Questions;
