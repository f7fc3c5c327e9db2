import { useState } from "react";
import { errorText, i18n, pause } from "#window/lib";
import { toast, useChange } from "#window/ui";
import { filesOf } from "./first-memory.ts";
import type { Flow } from "./flow.ts";
import { settleModel } from "./settle-model.ts";
import { SPLASH_MS } from "./splash.tsx";

export type OnDone = (skipped: boolean, files: File[]) => Promise<void>;

function tellModelFailure(error: unknown): void {
  const reason = errorText(error);
  toast(i18n.t("onboarding:onboarding.defaultModelFailed", { reason }), "error", 5000);
}

/** The end of the guide. After a failure everything stands as it did, and can be tried again. */
export function useFinish(onDone: OnDone) {
  const [splash, setSplash] = useState(false);
  const { mutate: enter, isPending: entering } = useChange(
    async ({ choice, skipped, draft }: Flow) => {
      await settleModel(choice, skipped).catch(tellModelFailure);
      if (!skipped) {
        setSplash(true);
        await pause(SPLASH_MS);
      }
      await onDone(skipped, filesOf(draft)).catch((error: unknown) => {
        setSplash(false);
        throw error;
      });
    },
  );
  return { enter, entering, splash };
}
