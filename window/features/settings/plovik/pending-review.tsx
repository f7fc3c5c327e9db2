import { useMutation } from "@tanstack/react-query";
import { useTranslation } from "react-i18next";
import { plovikMeetingRoutes, type PlovikMeetingListItem, type PlovikMeetingPackage } from "#api";
import { api, invalidateAfterIngest, queryClient, queryKeys, refusalCode } from "#window/lib";
import { Button, confirm } from "#window/ui";
import { Failure, Hint } from "../page-parts.tsx";
import { diffPlovikRevisions, type Speaker } from "./revision-diff.ts";

interface Revisions {
  active: PlovikMeetingPackage;
  pending: PlovikMeetingPackage;
}

interface ReviewProps extends Revisions {
  item: PlovikMeetingListItem;
  /** Shows a text outside this block, which disappears together with its revision. */
  onNotice: (text: string) => void;
}

/** A newer version of a meeting: what it changes, and whether to take it. */
export function PendingReview({ item, active, pending, onNotice }: ReviewProps) {
  const { t } = useTranslation("settings", { keyPrefix: "plovik" });
  const decision = useMutation({
    async mutationFn({ isMerge, revision }: { isMerge: boolean; revision: string }) {
      const request = { params: { sourceId: item.sourceId }, body: { revision } };
      if (!isMerge) return api(plovikMeetingRoutes.rejectPending, request).then(() => t("ignored"));
      const { runStatus } = await api(plovikMeetingRoutes.confirmPending, request);
      invalidateAfterIngest(queryClient);
      return t(runStatus === "queued" ? "merged" : "mergedWaiting");
    },
    onSuccess: onNotice,
    onError(error) {
      if (refusalCode(error) === "plovik_pending_changed") onNotice(t("pendingChanged"));
    },
    onSettled: () => queryClient.invalidateQueries({ queryKey: queryKeys.plovikMeetings() }),
  });
  const { revision } = pending;
  const code = refusalCode(decision.error);

  async function askToMerge(): Promise<void> {
    const isSure = await confirm({
      title: t("mergeConfirmTitle"),
      description: t("mergeConfirmDescription", { title: item.title }),
      confirmText: t("merge"),
      tone: "primary",
    });
    if (isSure) decision.mutate({ isMerge: true, revision });
  }
  return (
    <div className="space-y-3 rounded-card border border-accent/40 bg-accent/6 p-4 text-[12.5px] leading-5">
      <p>{t("pendingNote")}</p>
      <h3 className="font-semibold">{t("diff.title")}</h3>
      <Difference active={active} pending={pending} />
      <Hint>{t("mergeHint")}</Hint>
      <div className="flex gap-2">
        <Button size="sm" disabled={decision.isPending} onClick={() => void askToMerge()}>
          {t("merge")}
        </Button>
        <Button
          size="sm"
          variant="outline"
          disabled={decision.isPending}
          onClick={() => decision.mutate({ isMerge: false, revision })}
        >
          {t("ignore")}
        </Button>
      </div>
      {decision.isError && code !== "plovik_pending_changed" && (
        <Failure>{t(code === "plovik_source_busy" ? "sourceBusy" : "decisionFailed")}</Failure>
      )}
    </div>
  );
}

function Difference({ active, pending }: Revisions) {
  const { t } = useTranslation("settings", { keyPrefix: "plovik.diff" });
  const { speakers, utterances } = diffPlovikRevisions(active, pending);
  const versions = { before: active.summary.version, after: pending.summary.version };
  const nameOf = ({ name, label, isMe }: Speaker) =>
    isMe ? t("me", { name: name || label }) : name || label;

  function speakerLine({ label, before, after }: (typeof speakers)[number]): string {
    if (!before) return t("speakerAdded", { label, name: nameOf(after!) });
    if (!after) return t("speakerRemoved", { label, name: nameOf(before) });
    return t("speakerRenamed", { label, before: nameOf(before), after: nameOf(after) });
  }
  return (
    <ul className="list-disc space-y-1 pl-4 wrap-anywhere">
      {speakers.map((change) => (
        <li key={change.label}>{speakerLine(change)}</li>
      ))}
      {speakers.length === 0 && <li className="text-hint">{t("speakersSame")}</li>}
      {utterances.changed ? (
        <li>{t("utterancesChanged", utterances)}</li>
      ) : (
        <li className="text-hint">{t("utterancesSame", { total: utterances.after })}</li>
      )}
      {versions.before === versions.after ? (
        <li className="text-hint">{t("summarySame", { version: versions.after })}</li>
      ) : (
        <li>{t("summaryChanged", versions)}</li>
      )}
    </ul>
  );
}
