import type { EventHit } from "#memory-tools";
import type { MemoryEventRecord } from "#store";
import { refused, type HitAdmission } from "./admission.ts";
import type { HitContext } from "./context.ts";
import { headed } from "./headed.ts";
import { readMemory } from "./read-memory.ts";
import { withheldOutside } from "./withheld-outside.ts";

/** An event's hit, with two fields that the tools' contract leaves out. */
export type EventReading = EventHit &
  Pick<MemoryEventRecord, "assertedEntityId" | "attributionBasis">;

/** An event as this reader may see it. */
export function buildEventHit(
  context: HitContext,
  event: MemoryEventRecord,
): HitAdmission<EventReading> {
  const { eventId, title } = event;
  if (withheldOutside(context, event)) return refused("soft_only_off");
  const visible = readMemory(context, { memoryKind: "event", memoryId: eventId, row: event });
  if (!visible.allowed) return visible;
  const body = visible.descriptions.join("\n");
  const hit: EventReading = {
    type: "event",
    id: eventId,
    memoryRevision: context.revision,
    provisional: event.provisional,
    text: headed(title, [body]),
    lifecycleStatus: event.lifecycleStatus,
    candidateReason: event.candidateReason,
    scope: event.scope,
    title,
    eventType: event.eventType,
    occurredAt: event.occurredAt,
    timePrecision: event.timePrecision,
    subjectKind: event.subjectKind,
    subjectId: event.subjectId,
    assertedBy: event.assertedBy,
    assertedName: event.assertedName,
    assertedEntityId: event.assertedEntityId,
    attributionBasis: event.attributionBasis,
    stance: event.stance,
    evidenceLevel: event.evidenceLevel,
    verificationStatus: event.verificationStatus,
    evidence: visible.evidence,
    claims: visible.claims,
  };
  return { allowed: true, hit, tags: visible.tags, visibleText: `${title} ${body}` };
}
