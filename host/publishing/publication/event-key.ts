import type { Assertion } from "#store";
import { normalizeName } from "#text";

/** Two events of one run with the same key are one event. */
export function eventKeyOf(
  event: Pick<
    Assertion,
    "subjectKind" | "subjectId" | "eventType" | "occurredAt" | "title" | "fromState" | "toState"
  >,
): string {
  const { subjectKind, subjectId, eventType, occurredAt, title, fromState, toState } = event;
  return [
    subjectKind ?? "unknown",
    subjectId ?? "",
    eventType ?? "",
    // Where a record was read long ago, its times still end in the "Z" that models add.
    occurredAt?.replace(/Z$/, "") ?? "",
    normalizeName(title ?? ""),
    // One thing may change more than once in a day.
    ...(eventType === "state_change"
      ? [fromState, toState].map((s) => normalizeName(s ?? ""))
      : []),
  ].join("|");
}
