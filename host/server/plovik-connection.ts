import { importPlovikDelivery, PlovikConnector, type PlovikOptions } from "#intake";
import { getStoreProvider } from "#store";
import { LOCAL_USER_ID } from "./authentication.ts";
import type { GateOptions } from "./gate.ts";
import { setPlovikConnector } from "./routes/plovik.ts";

// Without the failure itself, which may quote the stored pairing.
const noteUnavailable = () => console.warn("[plovik] Connector startup unavailable");

/** Lets meetings reach the open library. A connector that can't start holds up nothing else. */
export function connectPlovik(options: PlovikOptions, { taskBlockReason }: GateOptions) {
  let connector: PlovikConnector | null = null;
  let isImporting = false;
  let closed: Promise<void> | undefined;
  try {
    connector = new PlovikConnector({
      ...options,
      async importDelivery(meeting, signal) {
        const reason = taskBlockReason?.();
        if (reason) throw new Error(reason);
        isImporting = true;
        try {
          const store = getStoreProvider().open(LOCAL_USER_ID);
          const request = { userId: LOCAL_USER_ID, package: meeting, signal };
          return await importPlovikDelivery(store, request);
        } finally {
          isImporting = false;
        }
      },
    });
    setPlovikConnector(connector);
    connector.start().catch(noteUnavailable);
  } catch {
    noteUnavailable();
  }

  async function close(): Promise<void> {
    setPlovikConnector(null);
    await connector?.close();
  }
  return { isImporting: () => isImporting, close: () => (closed ??= close()) };
}
