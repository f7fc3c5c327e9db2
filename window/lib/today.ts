import { formatRelativeDay } from "./format.ts";
import { Store, useStore } from "./store.ts";

const LOOK_MS = 60_000;

const read = () => new Date().toDateString();
let store: Store<string> | undefined;

function todayStore(): Store<string> {
  if (store) return store;
  const today = new Store(read());
  // A timer set for midnight would come late by as long as the computer sleeps.
  setInterval(() => today.set(read()), LOOK_MS);
  return (store = today);
}

/** Today's date; the component renders again soon after midnight. */
export const useToday = (): string => useStore(todayStore());

/** `formatRelativeDay` for what may stay on the screen for days. */
export function useRelativeDay(iso: string | null): string {
  useToday();
  return formatRelativeDay(iso);
}
