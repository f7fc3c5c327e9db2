/*
 * Runs the guide of a first start from one Flow value that holds the page and the user's answers.
 * Footer, skip and restart replace that value through the functions of flow.ts, and the steps
 * change single fields of it. The page index picks the step, and the index after the last step
 * shows the closing page instead. On the last step and on the closing page the primary button
 * hands the flow to enter, after which the controls stay disabled while entering lasts.
 */
import { AnimatePresence, MotionConfig } from "motion/react";
import { useState, type DragEvent, type ReactNode } from "react";
import { useTranslation } from "react-i18next";
import type { Purpose } from "#api";
import { applyDesktopState } from "#window/lib";
import { Button, ProductIcon, toastError } from "#window/ui";
import { Rise, View } from "./blocks.tsx";
import { DONE_PAGE, go, LAST, restart, skip, START, STEPS, type Flow, type Step } from "./flow.ts";
import { Footer } from "./footer.tsx";
import { Ready, Splash } from "./splash.tsx";
import { DictionaryStep } from "./steps/dictionary-step.tsx";
import { FirstMemoryStep } from "./steps/first-memory-step.tsx";
import { ModelStep } from "./steps/model-step.tsx";
import { PrivacyStep } from "./steps/privacy-step.tsx";
import { PurposeStep } from "./steps/purpose-step.tsx";
import { WelcomeStep } from "./steps/welcome-step.tsx";
import { useEnterKey } from "./use-enter-key.ts";
import { useFinish, type OnDone } from "./use-finish.ts";

/**
 * Without this, a file dropped beside a drop zone would be opened by the browser engine in place
 * of the window's page. Other drags, such as selected text, keep their usual behaviour.
 */
const swallow = (event: DragEvent) => {
  if (event.dataTransfer.types.includes("Files")) event.preventDefault();
};

/**
 * All six elements are created on each render, but only the one that is placed in the page mounts.
 * Answers therefore have to live in the flow, as a step's own state is lost when it leaves.
 */
function stepsOf(flow: Flow, change: (fields: Partial<Flow>) => void): Record<Step, ReactNode> {
  // The pick shows at once and is then sent to the host. If that fails, an error appears and the
  // pick stays.
  function pickPurpose(purpose: Purpose): void {
    change({ purpose });
    window.kestrilon.setPurpose(purpose).then(applyDesktopState, toastError);
  }
  return {
    welcome: <WelcomeStep />,
    purpose: <PurposeStep picked={flow.purpose} onPick={pickPurpose} />,
    privacy: <PrivacyStep />,
    "first-memory": <FirstMemoryStep draft={flow.draft} onChange={(draft) => change({ draft })} />,
    dictionary: <DictionaryStep />,
    model: <ModelStep choice={flow.choice} onChoice={(choice) => change({ choice })} />,
  };
}

/** The guide of a first run. It fills its parent, and stays until the caller takes it away. */
export function Onboarding({ onDone }: { onDone: OnDone }) {
  const { t } = useTranslation(["onboarding", "common"]);
  const [flow, setFlow] = useState(START);
  const { enter, entering, splash } = useFinish(onDone);
  const { page, direction } = flow;
  // Undefined on the closing page: STEPS has indexes 0 to 5, and DONE_PAGE is 6.
  const step = STEPS[page];
  // Fields are merged into the newest flow, so two changes before a render do not overwrite each
  // other.
  const steps = stepsOf(flow, (fields) => setFlow((now) => ({ ...now, ...fields })));

  // True for the last step and for the closing page, 5 and 6, so both end the guide.
  const isFinal = page >= LAST;
  // Purpose is the one step that needs an answer before going on; skipping remains possible there.
  const isBlocked = entering || (step === "purpose" && !flow.purpose);
  const proceed = () => (isFinal ? enter(flow) : setFlow(go(flow, page + 1)));
  // The Enter key passes the same guard as the button, which it would otherwise get round.
  useEnterKey(() => isBlocked || proceed());

  const finalLabel = t(entering ? "onboarding.entering" : "onboarding.enter");
  // Built once and placed either in the footer or on the closing page, which has no footer.
  const primary = (
    <Button
      data-once
      variant="cta"
      className="h-9.5 min-w-30 px-6 text-[13px]"
      disabled={isBlocked}
      onClick={proceed}
    >
      {isFinal ? finalLabel : t(page === 0 ? "onboarding.start" : "common:next")}
    </Button>
  );

  // The view is keyed by the number of moves, not by the page, so each move mounts a fresh page.
  // The direction is also given to AnimatePresence, because a page that is leaving no longer
  // receives new props.
  return (
    <MotionConfig reducedMotion="user">
      <div className="relative h-full overflow-clip" onDragOver={swallow} onDrop={swallow}>
        <Glows />
        {/* What is handed over is fixed by then: nothing may seem to change it. */}
        <fieldset disabled={entering} className="relative flex h-full min-w-0 flex-col">
          <div className="relative mt-14 flex-1">
            <AnimatePresence initial={false} custom={direction}>
              <View key={flow.moves} direction={direction}>
                {step ? (
                  steps[step]
                ) : (
                  <DonePage onRestart={() => setFlow(restart)}>{primary}</DonePage>
                )}
              </View>
            </AnimatePresence>
          </div>
          {page < DONE_PAGE ? (
            <>
              <Footer flow={flow} onGo={(target) => setFlow(go(flow, target))}>
                {primary}
              </Footer>
              <Button
                variant="text"
                className="absolute top-4 right-9 font-normal"
                onClick={() => setFlow(skip)}
              >
                {t("onboarding.skip")}
              </Button>
            </>
          ) : (
            <div className="h-24" />
          )}
        </fieldset>
        <AnimatePresence>{splash && <Splash />}</AnimatePresence>
      </div>
    </MotionConfig>
  );
}

function Glows() {
  const glow = "absolute size-220 bg-radial to-transparent to-70%";
  return (
    <div aria-hidden className="in-data-[theme=light]:opacity-50">
      <div className={`${glow} -top-110 -left-90 from-accent/20`} />
      <div className={`${glow} -right-90 -bottom-110 from-dim-2/16`} />
    </div>
  );
}

/**
 * Restarting goes back to the first page with empty answers but raises the number of moves, so the
 * slide still runs.
 */
function DonePage({ onRestart, children }: { onRestart: () => void; children: ReactNode }) {
  const { t } = useTranslation("onboarding");
  return (
    <Rise order={0} className="flex flex-col items-center gap-6">
      <ProductIcon size={52} />
      <Ready />
      {children}
      <Button variant="link" size="inline" className="text-[12px] font-normal" onClick={onRestart}>
        {t("onboarding.restart")}
      </Button>
    </Rise>
  );
}
