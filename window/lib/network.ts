import { Store, useStore } from "./store.ts";

export interface Network {
  online: boolean;
  /** When the connection last came back, in milliseconds since the epoch. */
  recoveredAt: number | null;
}

let store: Store<Network> | undefined;

/**
 * Whether the computer reaches the internet. Library and host are on this computer: they work
 * either way.
 */
export function networkStore(): Store<Network> {
  if (store) return store;
  const network = new Store<Network>({ online: navigator.onLine, recoveredAt: null });
  addEventListener("offline", () => {
    const { online, recoveredAt } = network.get();
    if (online) network.set({ online: false, recoveredAt });
  });
  addEventListener("online", () => {
    if (!network.get().online) network.set({ online: true, recoveredAt: Date.now() });
  });
  return (store = network);
}

export function useNetwork(): Network {
  return useStore(networkStore());
}

/** For code that acts on the moment: sending to a model that is far away, for one. */
export function isOffline(): boolean {
  return !networkStore().get().online;
}
