import type { Assertion } from "#store";
import { normalizeName } from "#text";

/** Two events of one run with the same key are one event. */
export function eventKeyOf(
  event: Pick<Assertion, "subjectKind" | "subjectId" | "eventType" | "occurredAt" | "title">,
): string {
  const { subjectKind, subjectId, eventType, occurredAt, title } = event;
  return [
    subjectKind ?? "unknown",
    subjectId ?? "",
    eventType ?? "",
    occurredAt ?? "",
    normalizeName(title ?? ""),
  ].join("|");
}
