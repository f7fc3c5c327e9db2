import { parseList } from "../sql/columns.ts";

const PREFIX = "v1:";

/** Where a list of records, newest first, goes on: after this capture time and, in case of a tie, this id. */
export function encodeSourceCursor(capturedAt: string, sourceId: string): string {
  return PREFIX + Buffer.from(JSON.stringify([capturedAt, sourceId])).toString("base64url");
}

/** A text without the prefix is a bare capture time, as older clients send it. */
export function decodeSourceCursor(cursor: string): { at: string; id?: string } {
  if (!cursor.startsWith(PREFIX)) return { at: cursor };
  const [at, id, ...more] = parseList(
    Buffer.from(cursor.slice(PREFIX.length), "base64url").toString(),
  );
  if (!isFilled(at) || !isFilled(id) || more.length > 0) throw new Error("Invalid source cursor");
  return { at, id };
}

function isFilled(value: unknown): value is string {
  return typeof value === "string" && value !== "";
}
