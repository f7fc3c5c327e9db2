import type { SecureStorageStatus } from "#api";
import { Store, useStore } from "./store.ts";

/** Good news is assumed until the host says otherwise. */
const status = new Store<SecureStorageStatus>({ available: true, decryptFailed: false });
let isBound = false;

function bind(): void {
  isBound = true;
  const { secureStorage } = window.kestrilon;
  secureStorage.status().then(status.set, () => {});
  secureStorage.onStatus(status.set);
}

/** Whether keys can be kept in the system's keychain. */
export function useSecureStorage(): SecureStorageStatus {
  if (!isBound) bind();
  return useStore(status);
}
