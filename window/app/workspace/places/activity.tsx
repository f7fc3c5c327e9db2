import { ActivityPage } from "#window/features/activity";
import { useStore } from "#window/lib";
import { go, useAddress } from "../address.ts";
import { openProfile } from "../page-state.ts";
import { isPreparingFirstMemory } from "../sending/uploads.ts";

export function ActivityPlace() {
  return (
    <ActivityPage
      isPreparingFirstMemory={useStore(isPreparingFirstMemory)}
      reviewSourceId={useAddress(({ reviewSource }) => reviewSource)}
      onClearReviewSource={() => go.openReview()}
      onClose={go.closeStage}
      onOpenModels={() => openProfile("models")}
      onOpenSource={go.openSource}
    />
  );
}
