import { buildEventHit, hitContext, withKnownTitles } from "#access";
import { implement } from "../implementation.ts";
import { readerOf } from "./reader.ts";

export const getEventImpl = implement("get_event", (input, context) => {
  const reader = hitContext(readerOf(context), input.purpose, input.includeCurrentSession);
  const event = reader.store.memory.get(input.eventId);
  const admission = event && buildEventHit(reader, event);
  if (!admission?.allowed) return { found: false, event: null };
  return { found: true, event: withKnownTitles(reader, [admission.hit])[0]! };
});
