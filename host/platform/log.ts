/** One line of the host's log. */
export function log(message: string): void {
  console.log(`[kestrilon] ${message}`);
}

/** What a failure says in the log and in message boxes. */
export function messageOf(error: unknown): string {
  return error instanceof Error ? error.message : String(error);
}

export function stackOf(error: unknown): string {
  return (error instanceof Error && error.stack) || messageOf(error);
}
