/** For steps of the detached queue that nobody waits for: a failure becomes a line of the log. */
export function safely<T>(label: string, step: () => T): T | undefined {
  try {
    return step();
  } catch (error) {
    console.error(`[ingest] ${label} 失败:`, error);
    return undefined;
  }
}
