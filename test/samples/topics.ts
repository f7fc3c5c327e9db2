import { EMBEDDING_DIMENSIONS } from "#recall";
import type { SqliteStoreImpl } from "#store";
import { buildHierarchyView, runSemanticHierarchy } from "#topics";
import { scriptedEngine } from "../scripted-engine.ts";
import { remember } from "./memory.ts";
import { openTestStore } from "./store.ts";

/** Texts are alike when they begin with the same one of these words. */
const SUBJECTS = ["kiln", "sea", "rain", "bike"] as const;
type Subject = (typeof SUBJECTS)[number];

/** Every topic's name begins with this word, so all topics are alike in their turn. */
const TOPIC_WORD = "Topic";

const embedder = {
  embed: (texts: readonly string[]) =>
    Promise.resolve(
      texts.map((text) => {
        const vector = new Float32Array(EMBEDDING_DIMENSIONS);
        vector[1 + [...SUBJECTS, TOPIC_WORD].findIndex((word) => text.startsWith(word))] = 1;
        return vector;
      }),
    ),
};

/** A library in which topics can be grown without a model. `namings` holds the text of each naming call. */
export function topicGarden(store: SqliteStoreImpl = openTestStore()) {
  let notes = 0;
  const garden = {
    store,
    namings: [] as string[],
    /** Runs before each naming call is answered; it may fail, wait or write. */
    beforeNaming: (): unknown => undefined,
    deps: {
      embedder,
      engine: scriptedEngine(async (text) => {
        garden.namings.push(text);
        await garden.beforeNaming();
        const lines = text.split("\n").filter((line) => line.includes(": ")).length;
        return { name: `${TOPIC_WORD} ${text.split(" ", 1)[0]}`, description: `Of ${lines}` };
      }),
    },
    /** Adds alike notes, each from a record of its own. */
    notes: (subject: Subject, count: number) =>
      Array.from({ length: count }, () =>
        remember(store, { assetClass: "knowledge", kind: "claim", name: `${subject} ${++notes}` }),
      ),
    event: (subject: Subject) =>
      remember(
        store,
        { title: `${subject} day`, eventType: "event", subjectKind: "self" },
        { memoryKind: "event" },
      ),
    /** A pass in which groups need not wait for their days. */
    grow: (options = {}) => runSemanticHierarchy(store, garden.deps, { stableDays: 0, ...options }),
    /** The shown topics by their names. */
    topics: () =>
      Object.fromEntries(
        buildHierarchyView(store).topics.map((topic) => [store.graph.nameOf(topic.nodeId)!, topic]),
      ),
  };
  return garden;
}
