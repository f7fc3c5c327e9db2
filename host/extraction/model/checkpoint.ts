import { AssetResult } from "#model-results";
import type { WindowRecord } from "#store";

/** What a window's first call brought, kept until the window is staged: nobody pays for it twice. */
export function firstPassCheckpoint(result: AssetResult): object {
  return { phase: "first-pass", result };
}

/** The kept result, or null when there is none that can be read. */
export function firstPassOf({ status, staged }: WindowRecord): AssetResult | null {
  if (status === "staged" || status === "published") return null;
  const { phase, result } = (staged ?? {}) as { phase?: unknown; result?: unknown };
  if (phase !== "first-pass") return null;
  return AssetResult.safeParse(result).data ?? null;
}
