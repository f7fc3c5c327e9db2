import { reproject, type ChangeAccumulator } from "#memory";
import { sourceAttributionKey, speakerOf, type SourceAttribution } from "#publishing";
import type { Assertion, ContributionRecord, SqliteStoreImpl } from "#store";
import { insertUserContribution } from "../user-contribution.ts";

/**
 * Follows the attribution of a record's speaker in the events that the speaker tells. If the speaker is the
 * user, events with an unknown subject become the user's; if it is somebody else, the user's become unknown
 * again. What the user has settled for a single event stays.
 */
export function settleSourceEvents(
  store: SqliteStoreImpl,
  { sourceId, sourceKey, snapshotId }: { sourceId: string; sourceKey: string; snapshotId: string },
  { assertedBy }: SourceAttribution,
  changes: ChangeAccumulator,
): void {
  const [from, to] =
    assertedBy === "user" ? (["unknown", "self"] as const) : (["self", "unknown"] as const);
  const told = store.contributions
    .listBySource(sourceId, ["active", "provisional"])
    .filter(({ memoryKind }) => memoryKind === "event");
  for (const [eventId, contributions] of Map.groupBy(told, ({ memoryId }) => memoryId)) {
    if (store.memory.get(eventId)?.subjectKind !== from) continue;
    if (!contributions.every((each) => isSaidBy(store, each, sourceKey))) continue;
    const ofEvent = store.contributions.listByMemory("event", eventId, ["active"]);
    const settled = ofEvent.findLast(({ assertion }) => assertion.fields?.includes("subjectKind"));
    if (settled && !settled.assertion.attributes?.sourceSubject) continue;
    const subject: Partial<Assertion> = {
      subjectKind: to,
      subjectId: null,
      attributes: { metadataOnly: true, sourceSubject: true },
      fields: ["subjectKind", "subjectId"],
    };
    insertUserContribution(store, "event", eventId, subject, snapshotId, changes);
    reproject(store, "event", eventId, "user:source-attribution", changes);
  }
}

/** Whether everything that a contribution quotes is said by the speaker who is settled under this key. */
function isSaidBy(
  store: SqliteStoreImpl,
  { contribId, sourceId }: ContributionRecord,
  sourceKey: string,
): boolean {
  const chunkIds = store.evidence.listByContrib(contribId).flatMap(({ chunkId }) => chunkId ?? []);
  const chunks = [...store.chunks.getMany(chunkIds).values()];
  return (
    chunks.length > 0 &&
    chunks.every((chunk) => {
      return sourceAttributionKey(sourceId!, { assertedName: speakerOf(chunk) }) === sourceKey;
    })
  );
}
