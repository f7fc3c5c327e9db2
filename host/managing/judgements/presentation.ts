import { withMemoryTx, type MemoryTxResult } from "#memory";
import type { SqliteStoreImpl } from "#store";
import { isObject } from "#text";
import { managementContext, type ManagementInput } from "../management.ts";

/** Why an event stands out: an answer cited it, a memory was made from it, or the user marked it. */
type ValueSignal = "cited" | "linked" | "marked" | "used";

/** How the timeline shows an event: in the flow of all others, or as something of its own. */
export type Presentation = { presentation: "flow" | "node"; valueSignals: ValueSignal[] };

export const FLOW_PRESENTATION: Readonly<Presentation> = { presentation: "flow", valueSignals: [] };

const MARK_PREFIX = "memory-presentation:";
export const USAGE_PREFIX = "memory-usage:";

/** The events that stand out; every other one is shown as FLOW_PRESENTATION. */
export function memoryPresentations(store: SqliteStoreImpl): Map<string, Presentation> {
  const signals = new Map<string, Set<ValueSignal>>();
  const add = (eventId: string, signal: ValueSignal) => {
    signals.set(eventId, (signals.get(eventId) ?? new Set()).add(signal));
  };
  for (const eventId of store.graph.sourceEventIds()) add(eventId, "linked");
  for (const [key, value] of store.settings.withPrefix(MARK_PREFIX)) {
    if (isObject(value) && value.marked === true) add(key.slice(MARK_PREFIX.length), "marked");
  }
  for (const value of store.settings.withPrefix(USAGE_PREFIX).values()) {
    if (!isObject(value) || typeof value.eventId !== "string") continue;
    const { eventId, signal } = value;
    if (signal === "cited" || signal === "used") add(eventId, signal);
  }
  const shown = store.memory.activeIdsAmong([...signals.keys()]);
  return new Map(
    shown.map((eventId) => {
      const valueSignals = [...signals.get(eventId)!].toSorted();
      return [eventId, { presentation: "node", valueSignals }];
    }),
  );
}

/** Marks an event as material, or takes the mark away. */
export function markMemoryMaterial(
  store: SqliteStoreImpl,
  input: ManagementInput & { eventId: string; marked: boolean },
): MemoryTxResult<{ eventId: string; marked: boolean }> {
  const { actor, at, intentProof } = managementContext(input);
  const { eventId, marked } = input;
  return withMemoryTx(store, "memory:material", (changes) => {
    const event = store.memory.get(eventId);
    if (!event || event.visibility === "hidden") throw new Error("事件不存在");
    store.settings.set(`${MARK_PREFIX}${eventId}`, { marked, at, actor, intentProof });
    changes.add({ eventIds: [eventId] });
    return { eventId, marked };
  });
}
