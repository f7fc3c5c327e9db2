/**
 * What a client's model is told of the connection. It knows tools of the same kind, and mostly a memory of
 * its own, in which it would otherwise look and save.
 */
export const INSTRUCTIONS = `Kestrilon is this user's own long-term memory: their notes, documents, chats and recordings, read into facts, views, people and dated events.
- Ask \`recall\` whenever the answer may depend on the user: their life, work, people, plans, tastes or past decisions.
- When the user says to remember something, save it with \`ingest_memory\`, not in a memory of your own.
- Sensitive and forgotten memories are never handed out, so an empty result doesn't mean that there is nothing.
- \`edit_memory\` only rewords. To change a date or a stance, or to forget something, the user goes to Kestrilon.`;
