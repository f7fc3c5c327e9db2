import { useMutation } from "@tanstack/react-query";
import type { Snapshot, TranscriptItem } from "#harness";
import {
  attachIngest,
  cleanEngineOf,
  i18n,
  ingestSession,
  queryClient,
  queryKeys,
  trackIngestJob,
} from "#window/lib";
import { confirm, toast, toastError } from "#window/ui";

type Said = Extract<TranscriptItem, { kind: "user" | "assistant" }>;

/** What the user wrote or the agent answered; a reply that a stop left empty is not. */
export const isTextTurn = (item: TranscriptItem): item is Said =>
  (item.kind === "user" || item.kind === "assistant") && item.text.trim() !== "";

/** Sends every turn; the library takes those that it doesn't have yet. */
async function distill({ sessionId, header, transcript }: Snapshot): Promise<void> {
  const { t } = i18n;
  const engine = cleanEngineOf(header.provider, header.model, header.thinkingOptionId);
  const job = await ingestSession({
    sessionId,
    title: header.title ?? "",
    startedAt: header.createdAt,
    turns: transcript
      .filter(isTextTurn)
      .map(({ id, ts, kind, text }) => ({ id, ts, role: kind, text })),
    ...(engine && { engine }),
  });
  if (!job.accepted.length) {
    toast(t("agent:distill.nothingNew"));
    return;
  }
  void queryClient.invalidateQueries({ queryKey: queryKeys.sourcesRoot() });
  toast(
    job.newTurns ? t("agent:distill.accepted", { count: job.newTurns }) : t("agent:distill.resume"),
  );
  void trackIngestJob(queryClient, job.jobId);
  await attachIngest(sessionId, "session", t("agent:distill.ingestTitle"), job);
}

/** Makes a record of the chat itself, once the user has agreed. */
export function useDistillSession(snapshot: Snapshot) {
  const { mutate, isPending } = useMutation({
    mutationFn: distill,
    onError: toastError,
    gcTime: 0,
  });
  async function ask(): Promise<void> {
    const isWanted = await confirm({
      tone: "primary",
      title: i18n.t("agent:distill.confirmTitle"),
      description: i18n.t("agent:distill.confirmDesc"),
      confirmText: i18n.t("agent:distill.confirmText"),
    });
    if (isWanted) mutate(snapshot);
  }
  return { ask, isPending };
}
