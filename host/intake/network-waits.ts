const waits = new Map<string, number>();

/** Counts the calls of a record that wait for the network: two attempts may wait at once. */
export function setWaitingNetwork(sourceId: string, on: boolean): void {
  const count = (waits.get(sourceId) ?? 0) + (on ? 1 : -1);
  if (count > 0) waits.set(sourceId, count);
  else waits.delete(sourceId);
}

export function connectionOf(sourceId: string): "waiting_network" | "online" {
  return waits.has(sourceId) ? "waiting_network" : "online";
}
