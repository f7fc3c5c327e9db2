/*
 * Turns any thrown value into indented JSON, or plainer text when that fails. Redaction comes
 * last, on the finished text, so it covers the fallbacks too.
 */
import { redactErrorDetails } from "#harness";

function indented(value: unknown): string {
  const seen = new WeakSet<object>();
  const readable = (_: string, value: unknown): unknown => {
    if (typeof value === "bigint") return String(value);
    if (typeof value !== "object" || value === null) return value;
    if (seen.has(value)) return "[Circular]";
    seen.add(value);
    if (!(value instanceof Error)) return value;
    const { name, message, cause, stack } = value;
    // An Error's message and stack aren't enumerable, so JSON would leave them out; copying them
    // here also sends a nested `cause` back through `readable`.
    return {
      ...Object.fromEntries(Object.entries(value)),
      name,
      message,
      ...(cause !== undefined && { cause }),
      ...(stack && { stack }),
    };
  };
  // Undefined for values that JSON doesn't know.
  return JSON.stringify(value, readable, 2) ?? String(value);
}

function rawDetails(error: unknown): string {
  try {
    // A string holding `{"a":1}` is indented, while `boom` fails to parse and is returned
    // unchanged.
    return indented(typeof error === "string" ? JSON.parse(error) : error);
  } catch {
    if (typeof error === "string") return error;
    return error instanceof Error ? `${error.name}: ${error.message}` : "";
  }
}

/** Everything that an error holds, as text to read or copy, with credentials masked. */
export function technicalErrorDetails(error: unknown): string {
  return redactErrorDetails(rawDetails(error));
}
