import { anyCase, holdsText } from "#store";

const hasText = (column: string) => holdsText(column, "text");

/** The texts of an event that a search looks at; tool calls and their output are never searched. */
const SEARCHABLE_EVENT_TYPES = {
  "run/started": hasText("body ->> 'prompt'"),
  "message/user": hasText("body ->> 'text'"),
  "message/assistant": hasText("body ->> 'text'"),
  steer: hasText("body ->> 'text'"),
  "ingest/recorded": `(${hasText("body ->> 'title'")} OR EXISTS (
    SELECT 1 FROM json_each(body, '$.sources') WHERE ${hasText("value ->> 'title'")}))`,
} as const;

/** The type of a stored event, null for one that cannot be read. */
export const EVENT_TYPE = "CASE WHEN json_valid(body) THEN body ->> 'type' END";

const fields = Object.entries(SEARCHABLE_EVENT_TYPES).map(
  ([type, match]) => `WHEN '${type}' THEN ${match}`,
);

// Every body begins with its type: this passes over "tool/" and "turn/", the bulk of a log.
const MAY_BE_SAID = `body NOT GLOB '{"type":"t*'`;

/** Lets a search read the conversation without the tool outputs between its lines. */
export const CONVERSATION_INDEX = `CREATE INDEX IF NOT EXISTS events_conversation
  ON events (session_id, seq) WHERE ${MAY_BE_SAID}`;

/** Whether an event is of one of the types in `@types`; the index serves unless "tool/" or "turn/" is asked for. */
export const hasType = (types: readonly string[]): string =>
  `${EVENT_TYPE} IN (SELECT value FROM json_each(@types))
   ${types.some((type) => type.startsWith("t")) ? "" : `AND ${MAY_BE_SAID}`}`;

/** Of a run's events the next one about a run tells how it ended: its message may have been taken back. */
const IS_SAID_STILL = `(
  SELECT later.body FROM events AS later INDEXED BY events_conversation
  WHERE later.session_id = events.session_id AND later.seq > events.seq
  AND later.body NOT GLOB '{"type":"t*' AND later.body GLOB '{"type":"run/*'
  ORDER BY later.seq LIMIT 1
) GLOB '{"type":"run/interrupted"*"retract"*' IS NOT TRUE`;

/**
 * Whether a session's title or conversation holds the text. Most events are ruled out by one look at their JSON as
 * it stands; only the rest are parsed.
 */
export const SESSION_MATCHES = `(${hasText("header ->> 'title'")} OR EXISTS (
  SELECT 1 FROM events INDEXED BY events_conversation
  WHERE events.session_id = sessions.session_id AND ${MAY_BE_SAID}
  AND CASE WHEN ${holdsText("body", "json")} THEN CASE ${EVENT_TYPE} ${fields.join(" ")} END END
  AND ${IS_SAID_STILL}))`;

/** The values that `SESSION_MATCHES` needs: the text itself, and as JSON writes it. */
export function searchPatterns(text: string): { [name: string]: string } {
  return { ...anyCase("text", text), ...anyCase("json", JSON.stringify(text).slice(1, -1)) };
}
