import { useEffect } from "react";
import { ActivityPage, type Organizing } from "#window/features/activity";
import { linkProgressText, useGraphLink } from "#window/features/graph";
import { useLocale, useStore } from "#window/lib";
import { go, useAddress } from "../address.ts";
import { openProfile } from "../page-state.ts";
import { isPreparingFirstMemory } from "../sending/uploads.ts";

function useOrganizing(): Organizing | null {
  useLocale();
  const { phase, percent, outcome, hasUnseenOutcome, markSeen } = useGraphLink();
  useEffect(() => {
    if (hasUnseenOutcome) markSeen();
  }, [hasUnseenOutcome, markSeen]);
  if (phase === "running") return { state: "running", text: linkProgressText(percent) };
  return outcome && { state: outcome.tone === "error" ? "failed" : "done", text: outcome.text };
}

export function ActivityPlace() {
  return (
    <ActivityPage
      organizing={useOrganizing()}
      isPreparingFirstMemory={useStore(isPreparingFirstMemory)}
      reviewSourceId={useAddress(({ reviewSource }) => reviewSource)}
      onClearReviewSource={() => go.openReview()}
      onClose={go.closeStage}
      onOpenModels={() => openProfile("models")}
      onOpenSource={go.openSource}
    />
  );
}
