import { queryClient, serverOutOfReach, useStore } from "#window/lib";
import { OfflineState } from "#window/states";

export const raiseOfflineCover = () => serverOutOfReach.set(true);

/** Asks the server again. A reload would lose the draft and the tray. */
const retry = () => void queryClient.refetchQueries({ type: "active" });

/** Covers the stage and its overlay while the local server can't be reached. */
export function OfflineCover() {
  if (!useStore(serverOutOfReach)) return null;
  return (
    <div className="absolute inset-0 top-13.5 grid place-items-center bg-background px-6">
      <OfflineState active onRetry={retry} />
    </div>
  );
}
