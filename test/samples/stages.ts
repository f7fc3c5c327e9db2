// Libraries for the timeline and the relations map, written without a model.
import { mkdirSync } from "node:fs";
import { join } from "node:path";
import type { MemoryEventRecord, SqliteStoreImpl } from "#store";
import { remember } from "./memory.ts";
import { sampleEvent } from "./records.ts";
import { openTestStore } from "./store.ts";

/** Fills the library of a program that has not been started yet. */
export function fillLibrary<Result>(
  userData: string,
  fill: (store: SqliteStoreImpl) => Result,
): Result {
  const folder = join(userData, "profiles", "default", "data");
  mkdirSync(folder, { recursive: true });
  const store = openTestStore(join(folder, "kestrilon.db"));
  try {
    return fill(store);
  } finally {
    store.close();
  }
}

/** One of the user's own memories. A marked one circles its period; the others are log entries. */
export function addLifeEvent(
  store: SqliteStoreImpl,
  fields: Partial<MemoryEventRecord>,
  isMarked = true,
): string {
  const event = sampleEvent(fields);
  store.memory.writeEvent(event, event.title);
  if (isMarked) store.settings.set(`memory-presentation:${event.eventId}`, { marked: true });
  return event.eventId;
}

interface Mentioned {
  name: string;
  kind: string;
  mentions: number;
  daysAgo: number;
}

/** An entity, and the one record that mentions it. */
export function addEntity(
  store: SqliteStoreImpl,
  { name, kind, mentions, daysAgo }: Mentioned,
): string {
  const at = new Date(Date.now() - daysAgo * 86_400_000).toISOString();
  const source = { capturedAt: at, createdAt: at };
  const content = `I met ${name} today. `.repeat(mentions);
  return remember(store, { name, kind, assetClass: "entity" }, { source, content }).memoryId;
}
