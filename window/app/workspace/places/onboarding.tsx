/*
 * Covers the window with the first steps of a new user and carries out what follows them: they are
 * marked as done, chosen files go to the memory, and the settings open when no model is set.
 */
import { applyDesktopState, readModelPrefs, useDesktopState } from "#window/lib";
import { lazily, Toaster } from "#window/ui";
import { go } from "../address.ts";
import { openProfile } from "../page-state.ts";
import { uploadFirstMemory } from "../sending/uploads.ts";

const Onboarding = lazily(async () => (await import("#window/features/onboarding")).Onboarding);

/**
 * Only a loaded null counts. While the state is loading the value is undefined, and the onboarding
 * stays hidden.
 */
export const useShowOnboarding = (): boolean => useDesktopState().data?.onboardedAt === null;

async function finishOnboarding(skipped: boolean, files: File[]): Promise<void> {
  // A failed read counts as having no model, so it can't stop the onboarding from ending.
  const models = await readModelPrefs().catch(() => null);
  const hasModel = Boolean(models?.effectiveDefaultModel);
  // When this fails, nothing below runs: no upload begins and no settings open.
  applyDesktopState(await window.kestrilon.markOnboardingDone(skipped));
  if (files.length > 0) {
    go.openActivity();
    void uploadFirstMemory(files, hasModel);
  }
  // Without a model nothing is read or answered: show where one is set.
  if (!hasModel) openProfile("models");
}

/** Covers the whole window. */
export function OnboardingPlace() {
  return (
    <div className="absolute inset-0 bg-background">
      <Onboarding onDone={finishOnboarding} />
      <Toaster />
    </div>
  );
}
