import { modelErrorInfo, type SessionEvent, type SessionEventOf } from "#harness";
import type { ContextEntry } from "./derive-entries.ts";

/** A part of a log, between two events, with something in it that a vendor refuses. */
export interface Refused {
  after: number;
  until: number;
}

/** The event that tells of such parts, once a vendor has replied without them. They stay away from then on. */
export const REFUSED = "ext/kestrilon/refused";

const NOTE =
  "[这里的内容被模型厂商拒收,你看不到。如果是用户的话,用户提到时如实告诉他,不要猜。如果是工具的结果:工具已经执行过,不要重跑会改动东西的命令。]";

export const isRefusal = (error: string): boolean =>
  /^(?:request|rejected)$/.test(modelErrorInfo(error).kind ?? "");

const isReply = (event: SessionEvent): event is SessionEventOf<"message/assistant"> =>
  event.type === "message/assistant" && !event.interrupted;

/**
 * What a vendor may be refusing: for each refused run since its last reply, all that followed the reply before. What is
 * older it has taken. Another vendor may have replied meanwhile.
 */
export function refusedBy(vendor: string, events: readonly SessionEvent[]): Refused[] {
  const last = events.findLastIndex(
    (event) => isReply(event) && event.providerState?.provider === vendor,
  );
  let after = events[last]?.seq ?? 0;
  return events.slice(last + 1).flatMap((event) => {
    if (isReply(event)) after = event.seq;
    return event.type === "run/failed" && isRefusal(event.error) ? { after, until: event.seq } : [];
  });
}

/** The context with a note in place of all that was refused. */
export function withoutRefused(
  entries: ContextEntry[],
  events: readonly SessionEvent[],
  refused: readonly Refused[],
): ContextEntry[] {
  const known = events.flatMap((event) =>
    event.type === REFUSED ? (event.data as Refused[]) : [],
  );
  const parts = [...known, ...refused];
  return entries.flatMap((entry) => {
    const { seq, kind, message } = entry;
    const isRefused = parts.some(({ after, until }) => seq > after && seq < until);
    if (!isRefused || kind === "summary") return entry;
    // Half a reply, at which the vendor broke off.
    if (message.role === "assistant") return [];
    return { ...entry, message: { ...message, content: [{ type: "text", text: NOTE }] } };
  });
}
