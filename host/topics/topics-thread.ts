import type { SqliteStoreImpl } from "#store";
import { ReadingThread } from "#threads";
import { rules, type RuleOptions } from "./hierarchy/rules.ts";
import type { questions } from "./topics-worker.ts";

/** The topics have a thread of their own, so that no question of the user's waits behind a pass. */
export const topicsThread = new ReadingThread<typeof questions>(
  new URL("./topics-worker.ts", import.meta.url),
);

/** How many memories a run would look at, and whether it would have anything to do. No model is asked. */
export async function previewSemanticHierarchy(
  store: SqliteStoreImpl,
  options: RuleOptions = {},
): Promise<{ analyzed: number; stale: boolean }> {
  const { analyzed, stale } = await topicsThread.ask(store, "preview", rules(options));
  return { analyzed, stale };
}

/** The ids of all topics that the user sees. */
export function shownTopicIds(store: SqliteStoreImpl): Promise<string[]> {
  return topicsThread.ask(store, "shownTopicIds", rules());
}
