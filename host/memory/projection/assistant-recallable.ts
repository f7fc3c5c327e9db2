import { config } from "#configuration";
import type { AssetClass } from "#vocabulary";

/** Whether what only the assistant asserted may be recalled before the user has confirmed it. */
export function assistantRecallable(assetClass: AssetClass | null | undefined): boolean {
  return (
    config.KESTRILON_ASSISTANT_KNOWLEDGE === "recallable" &&
    (assetClass === "knowledge" || assetClass === "entity")
  );
}
