import { resolveEngine } from "#engine";
import type { MemoryManagementAction } from "#memory-tools";
import type { SqliteStoreImpl } from "#store";
import type { MemoryToolContext } from "../context.ts";
import { requireTopicGraph } from "../topic-graph.ts";
import type { VerifiedManagement } from "./intent.ts";

type TopicAction = Extract<MemoryManagementAction, { type: "topic" }>;

/** Renames, merges, splits or dissolves a topic. */
export function manageTopic(
  store: SqliteStoreImpl,
  { nodeId, operation, name, targetId, memberIds = [] }: TopicAction,
  management: VerifiedManagement,
) {
  const graph = requireTopicGraph();
  const topic = graph.buildHierarchyView(store).topics.find((each) => each.nodeId === nodeId);
  if (!topic) throw new Error("主题不存在");
  const change = { ...management, nodeId, operation, name, targetId };
  if (operation !== "split") return topicIds(graph.governTopic(store, change));

  const members = new Set(topic.memberIds);
  const selected = new Set(memberIds);
  const rest = [...members.difference(selected)];
  if (!name || selected.size === 0 || !selected.isSubsetOf(members) || rest.length === 0) {
    throw new Error("拆分需要有效成员子集与新主题名");
  }
  const groups = [
    { name, memberIds: [...selected] },
    { name: store.graph.getNode(nodeId)?.name ?? "", memberIds: rest },
  ];
  return topicIds(graph.governTopic(store, { ...change, groups }));
}

function topicIds({ topics }: { topics: { nodeId: string }[] }) {
  return { nodeIds: topics.map(({ nodeId }) => nodeId) };
}

/** Orders the whole graph into topics, with the model that organises what the session saves. */
export async function organizeGraph({ store, session, signal }: MemoryToolContext) {
  const graph = requireTopicGraph();
  const { engine } = await resolveEngine(session?.cleanEngine?.());
  return graph.runSemanticHierarchy(store, { engine }, { signal });
}
