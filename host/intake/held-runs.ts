const held = new Map<string, number>();

/**
 * Marks a run as in this process's hands, so that nobody takes it for one that was left behind.
 * The returned function lets go of it.
 */
export function holdRun(runId: string): () => void {
  held.set(runId, (held.get(runId) ?? 0) + 1);
  let isHeld = true;
  return () => {
    if (!isHeld) return;
    isHeld = false;
    const left = held.get(runId)! - 1;
    if (left > 0) held.set(runId, left);
    else held.delete(runId);
  };
}

export function isHeld(runId: string): boolean {
  return held.has(runId);
}
