/*
 * Answers the graph page's questions and takes the user's corrections of nodes and relations. The
 * drawn views all go one way: graphThread gets the store, the name of a question and its
 * arguments, and its answer goes out through finishedJson, with a callback that supplies the 404
 * where a single thing is asked for by id. Relation history and the two corrections use the store
 * directly and return plain objects. Corrections check that their target exists before they answer
 * with a result.
 */
import { Hono } from "hono";
import { graphRoutes, growthRoutes, type GraphView } from "#api";
import { messages } from "#language";
import { applyUserOperation } from "#managing";
import { rejectInference } from "#topics";
import { graphThread, toGraphEdge } from "#views";
import type { RequestState } from "../authentication.ts";
import { finishedJson } from "../finished-json.ts";
import { growthMessages } from "../growth-messages.ts";
import { notFound } from "../http-error.ts";
import { routeMessages } from "../messages.ts";
import { mount } from "../mount.ts";

/** What the graph's page and its cards read, and the correction of a node. */
export const graphApp = new Hono<RequestState>();

/** A view that holds everything written so far. */
const current = (view: GraphView) => ({ view, askedAt: Date.now() });

mount(graphApp, graphRoutes.read, ({ store, query: { view } }) =>
  finishedJson(graphThread.ask(store, "graph", view ? current(view) : null)),
);

mount(graphApp, graphRoutes.overview, ({ store, query: { view, budget } }) =>
  finishedJson(graphThread.ask(store, "overview", current(view), budget)),
);

mount(graphApp, graphRoutes.cluster, ({ store, query: { view }, params: { rootId } }) =>
  finishedJson(graphThread.ask(store, "cluster", current(view), rootId), () =>
    notFound(messages(routeMessages).notClusterRoot(rootId)),
  ),
);

mount(graphApp, graphRoutes.node, ({ store, query: { view }, params: { nodeId } }) =>
  finishedJson(graphThread.ask(store, "node", current(view), nodeId), () =>
    notFound(messages(routeMessages).nodeNotFound(nodeId)),
  ),
);

mount(graphApp, graphRoutes.search, ({ store, query: { view, q, limit } }) =>
  finishedJson(graphThread.ask(store, "search", current(view), q, limit)),
);

// This route takes no view, so the profile is fixed to "relations".
mount(graphApp, growthRoutes.entityProfile, ({ store, params: { entityId } }) =>
  finishedJson(graphThread.ask(store, "entity", current("relations"), entityId), () =>
    notFound(messages(growthMessages).entityMissing),
  ),
);

mount(graphApp, graphRoutes.relationHistory, ({ store, params: { relationId } }) => {
  const versions = store.graph.listEdgeVersions(relationId).map((edge) => {
    const { scope, validFrom, validTo, createdAt } = edge;
    // Readers see a candidate as active; the other statuses pass unchanged. The field stands after
    // the spread below, so it wins over a status that toGraphEdge may set.
    const status = edge.status === "candidate" ? "active" : edge.status;
    return { ...toGraphEdge(edge), status, scope, validFrom, validTo, createdAt };
  });
  // A relation without a single version counts as unknown.
  if (versions.length === 0) throw notFound(messages(routeMessages).relationNotFound(relationId));
  return { relationId, versions };
});

mount(graphApp, graphRoutes.updateNode, ({ store, params: { nodeId }, body }) => {
  if (!store.graph.getNode(nodeId)) throw notFound(messages(routeMessages).nodeNotFound(nodeId));
  const { tags, scope, reason, ...words } = body;
  // Stays null when the request brings only tags, since tags don't go through applyUserOperation.
  let revision: number | null = null;
  // One transaction for all three steps, so that a failing rescope doesn't leave the new name
  // behind.
  store.transaction(() => {
    // Compared with undefined, so an emptied description still counts as a change.
    if (words.name !== undefined || words.description !== undefined) {
      const change = { nodeId, patch: words, reason: reason ?? "用户在图谱里修改" };
      ({ revision } = applyUserOperation(store, { ...change, operation: "correct" }));
    }
    if (scope) {
      const change = { nodeId, patch: { scope }, reason: reason ?? "用户在图谱里改范围" };
      // With words and a scope in one request, this revision replaces that of the correction, so
      // the caller gets the later one.
      ({ revision } = applyUserOperation(store, { ...change, operation: "rescope" }));
    }
    // An empty list is truthy and gets here too: it sets the node's tags to none, while a missing
    // list leaves them alone.
    if (tags) {
      const tagIds = store.tags.ensure(tags).map(({ tagId }) => tagId);
      store.tags.setForNode(nodeId, tagIds, "user");
    }
  });
  return { ok: true, revision };
});

mount(graphApp, graphRoutes.rejectInference, ({ store, params: { edgeId } }) => {
  const result = rejectInference(store, edgeId);
  if (!result) throw notFound(messages(routeMessages).relationNotFound(edgeId));
  return result;
});
