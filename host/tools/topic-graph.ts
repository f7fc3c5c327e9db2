import type { AgentEngine } from "#engine";
import type { ManagementInput } from "#managing";
import type { MemoryToolInput } from "#memory-tools";
import type { SqliteStoreImpl } from "#store";

type Store = SqliteStoreImpl;
type Answer = { sessionId: string; runId: string };

/** What the tools ask of the topics of the graph and of the relations found in it. */
export interface TopicGraph {
  buildHierarchyView(store: Store): { topics: { nodeId: string; memberIds: string[] }[] };
  governTopic(
    store: Store,
    input: ManagementInput & {
      nodeId: string;
      operation: "rename" | "merge" | "split" | "dissolve";
      name?: string | undefined;
      targetId?: string | undefined;
      /** Of a split: they hold every member once. */
      groups?: { name: string; memberIds: string[] }[] | undefined;
    },
  ): { topics: { nodeId: string }[] };
  governReferenceEdge(
    store: Store,
    input: ManagementInput & {
      edgeId: string;
      operation: "remove" | "flip" | "restore";
      reason?: string | undefined;
    },
  ): { result: { edgeId: string } };
  /** Null when there is no such discovery. */
  removeDiscovery(
    store: Store,
    input: ManagementInput & { discoveryId: string; reason: string },
  ): object | null;
  setEntityFamily(
    store: Store,
    input: ManagementInput & {
      nodeId: string;
      isFamily: boolean;
      evidenceIds?: string[] | undefined;
    },
  ): { result: { nodeId: string; isFamily: boolean } };
  /** Topics are being made: records must not be deleted under them. */
  isSemanticHierarchyRunning(store: Store): boolean;
  runSemanticHierarchy(
    store: Store,
    dependencies: { engine: AgentEngine },
    options: { signal?: AbortSignal | undefined },
  ): Promise<{ error: string | null }>;
  /** Keeps a proposal until the answer of the run is there. */
  stageDiscovery(
    store: Store,
    proposal: MemoryToolInput<"report_memory_discovery">,
    answer: Answer,
  ): { staged: boolean };
  discardDiscoveryAnswer(store: Store, answer: Answer): unknown;
  completeDiscoveryAnswer(
    store: Store,
    answer: Answer & {
      messageId: string;
      answerText: string;
      readNodeIds: ReadonlySet<string>;
      readEvidenceIds: ReadonlySet<string>;
    },
  ): unknown;
  /** Notes which entities the user is occupied with. */
  recordAttention(
    store: Store,
    event: Answer & {
      eventKey: string;
      nodeIds: string[];
      kind: "research";
      occurredAt: string;
    },
  ): unknown;
}

let installed: TopicGraph | null = null;

/** Until it is called, the library has no topics. */
export function setTopicGraph(topics: TopicGraph | null): void {
  installed = topics;
}

export function topicGraph(): TopicGraph | null {
  return installed;
}

export function requireTopicGraph(): TopicGraph {
  if (!installed) throw new Error("图谱主题功能现在不可用");
  return installed;
}
