/** One line of the host's log. */
export function log(message: string): void {
  console.log(`[kestrilon] ${message}`);
}

/** What a developer needs to know of a failure. */
export function stackOf(error: unknown): string {
  return (error instanceof Error && error.stack) || String(error);
}
