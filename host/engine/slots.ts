type Slot = { running: number; waiting: (() => void)[] };

const slots = new Map<string, Slot>();

/** Runs `fn` when fewer than `max` calls (at least one) run under the key, in order of arrival. */
export async function runWithKeySlot<T>(
  key: string,
  max: number,
  fn: () => T | Promise<T>,
): Promise<T> {
  const slot = slots.get(key) ?? { running: 0, waiting: [] };
  slots.set(key, slot);
  if (slot.running < Math.max(1, max || 1)) slot.running++;
  else await new Promise<void>((start) => slot.waiting.push(start));
  try {
    return await fn();
  } finally {
    // The place passes straight to the first who waits, so that no newcomer overtakes.
    const next = slot.waiting.shift();
    if (next) next();
    else if (--slot.running === 0) slots.delete(key);
  }
}

/** Runs one call of a coding agent as an engine: a child process each, at most two at a time. */
export function withCliSlot<T>(fn: () => T | Promise<T>): Promise<T> {
  return runWithKeySlot("coding-agent", 2, fn);
}
