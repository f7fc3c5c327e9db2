import type { SourceExtractStatus } from "#api";
import { i18n, type SourceStatuses } from "#window/lib";

/** Whether a file is in the memory, and how far it has been read. */
export interface CardState {
  phase:
    | "none"
    | "rejected"
    | "loading"
    | "gone"
    | "running"
    | "queued"
    | "waiting"
    | "undescribed"
    | "failed"
    | "cancelled"
    | "done";
  text: string;
}

function savedText(records: SourceExtractStatus[]): string {
  const sum = (kind: "knowledge" | "cognition") =>
    records.reduce((total, { tally }) => total + (tally?.[kind] ?? 0), 0);
  const [knowledge, count] = [sum("knowledge"), sum("cognition")];
  return [
    i18n.t("agent:fileCard.saved"),
    knowledge + count > 0 && i18n.t("agent:fileCard.savedTally", { knowledge, count }),
    records.length > 1 && i18n.t("agent:fileCard.savedRecords", { count: records.length }),
  ]
    .filter(Boolean)
    .join(" · ");
}

const notSaved = (): CardState => ({ phase: "none", text: i18n.t("agent:fileCard.notSaved") });

/** The state of a file by the records that were made of it; `reason` tells why there are none. */
export function cardState(
  sourceIds: readonly string[],
  statuses: SourceStatuses | undefined,
  reason?: string,
): CardState {
  const { t } = i18n;
  if (!sourceIds.length)
    return reason
      ? { phase: "rejected", text: t("agent:sourceState.rejected", { reason }) }
      : notSaved();
  if (!statuses) return { phase: "loading", text: "…" };
  const records = statuses.items.filter(({ sourceId }) => sourceIds.includes(sourceId));
  const that = (status: SourceExtractStatus["extractStatus"]) =>
    records.filter(({ extractStatus }) => extractStatus === status);

  if (!records.length) return { phase: "gone", text: t("agent:sourceState.gone") };
  if (that("running").length) {
    const hasImage = records.some(({ mediaType }) => mediaType === "image");
    return {
      phase: "running",
      text: t(hasImage ? "agent:sourceState.viewingImage" : "agent:sourceState.processing"),
    };
  }
  if (that("queued").length) return { phase: "queued", text: t("agent:fileCard.savedQueued") };
  if (that("waiting").length) return { phase: "waiting", text: t("agent:fileCard.savedWaiting") };
  if (that("failed").some(({ failKind }) => failKind === "vision_unsupported"))
    return { phase: "undescribed", text: t("agent:fileCard.undescribed") };
  if (that("failed").length || that("interrupted").length)
    return { phase: "failed", text: t("agent:fileCard.failed") };
  if (that("cancelled").length)
    return { phase: "cancelled", text: t("agent:fileCard.savedCancelled") };
  return { phase: "done", text: savedText(records) };
}

/** The state of a file that the chat still holds: once its records are gone, it can be saved again. */
export function heldFileState(
  sourceIds: readonly string[],
  statuses: SourceStatuses | undefined,
): CardState {
  const state = cardState(sourceIds, statuses);
  return state.phase === "gone" ? notSaved() : state;
}
