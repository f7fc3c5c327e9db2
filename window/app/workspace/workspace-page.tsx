/*
 * Lays out the window in layers and decides which of them can be used. The address picks the stage
 * and the overlay above it, the settings cover the main area, and the first-run guide covers
 * everything. A layer that covers another makes it `inert`, so that neither keyboard nor pointer
 * reaches what lies beneath. The parts read the address and the shared stores themselves, so
 * hardly any props pass between them.
 */
import { useEffect, useLayoutEffect, type ReactNode } from "react";
import { DropZone } from "#window/features/composer";
import { AgentChatPage } from "#window/features/conversation";
import { GraphStage } from "#window/features/graph";
import { RecordPage } from "#window/features/record";
import { RelationsStage } from "#window/features/relations";
import { MemoryStage } from "#window/features/timeline";
import { serverOutOfReach, useStore } from "#window/lib";
import { classes, InSight, OfflineBanner, SecureStorageAlert, Toaster } from "#window/ui";
import { overlayOf } from "./address-operations.ts";
import { useAddress } from "./address.ts";
import { markFirstScreen, settleSoon } from "./first-screen.ts";
import { closeProfile, folded, leaveSettings, settingsView } from "./page-state.ts";
import { tellOfPause } from "./paused-notice.ts";
import { ComposerPlace } from "./places/composer.tsx";
import { FilePanePlace } from "./places/file-pane.tsx";
import { OVERLAYS, STAGES } from "./places/index.tsx";
import { OfflineCover } from "./places/offline-cover.tsx";
import { OnboardingPlace, useShowOnboarding } from "./places/onboarding.tsx";
import { SettingsPlace } from "./places/settings.tsx";
import { SidebarPlace } from "./places/sidebar.tsx";
import { addFiles } from "./sending/chat-actions.ts";
import { TopBar } from "./top-bar.tsx";

/** The stage, and the one page that may cover it. */
function Stage() {
  // The capital letter matters: JSX would take a lower-case name for an HTML tag.
  const Shown = STAGES[useAddress(({ view }) => view)];
  const overlay = useAddress(overlayOf);
  const isUnderSettings = useStore(settingsView) !== null;
  const isUnderGuide = useShowOnboarding();
  // Counts for `inert` but not for `active`: out of the server's reach, the stage takes no input
  // yet stays active.
  const isUnderOfflineCover = useStore(serverOutOfReach);
  // With an overlay open, the stage is inert, out of sight and inactive. With only the settings
  // open it is just inactive here, since `MainArea` sets `inert` around it.
  return (
    <>
      <div className="absolute inset-0 isolate" inert={overlay !== null || isUnderOfflineCover}>
        <InSight when={!overlay}>
          <Shown active={!overlay && !isUnderSettings && !isUnderGuide} />
        </InSight>
      </div>
      {overlay && (
        <div className="absolute inset-0 bg-background/88" inert={isUnderOfflineCover}>
          <div className="absolute inset-0 top-13.5">{OVERLAYS[overlay]}</div>
        </div>
      )}
    </>
  );
}

/** Everything right of the sidebar; the settings cover it whole. */
function MainArea({ children }: { children: ReactNode }) {
  const isFolded = useStore(folded);
  const isUnderSettings = useStore(settingsView) !== null;
  const isUnderGuide = useShowOnboarding();
  // The settings, the notices and the two alerts are siblings of the inert `div`, not children.
  // Inside it they would go dead as soon as the settings open.
  return (
    <main
      data-folded={isFolded}
      className={classes(
        "relative h-full transition-[margin] duration-300 motion-reduce:transition-none",
        !isFolded && "ml-79",
      )}
    >
      <div className="flex h-full" inert={isUnderSettings}>
        <InSight when={!isUnderSettings && !isUnderGuide}>{children}</InSight>
      </div>
      <SettingsPlace />
      {/* In the settings, notices lie over the page's header, clear of the controls that they refer to. */}
      {!isUnderGuide && (
        <Toaster className={isUnderSettings ? "top-2 right-14 left-75" : undefined} />
      )}
      <OfflineBanner />
      <SecureStorageAlert />
    </main>
  );
}

/** The window's one screen. */
export function WorkspacePage() {
  // A layout effect runs once the DOM is in place and before the browser paints; a plain effect
  // may run later.
  useLayoutEffect(markFirstScreen, []);
  // The arrow passes on what `settleSoon` returns, which React takes as the cleanup, so that must
  // be a function or nothing.
  useEffect(
    () => settleSoon(AgentChatPage, GraphStage, MemoryStage, RelationsStage, RecordPage),
    [],
  );
  useEffect(tellOfPause, []);
  // "Back" and "forward" lead to what the settings would cover.
  useEffect(() => {
    // `popstate` fires for steps through the history, not for `pushState`. Removal needs the very
    // same function, so an inline arrow here would leave the listener behind.
    addEventListener("popstate", closeProfile);
    return () => removeEventListener("popstate", closeProfile);
  }, []);
  // The guide is rendered beside the inert `div` because `inert` reaches all descendants and can't
  // be lifted further in.
  const showOnboarding = useShowOnboarding();
  return (
    <>
      {/* A stacking context only under the guide: otherwise it would keep notices from lying over dialogs. */}
      <div className={classes("h-full", showOnboarding && "isolate")} inert={showOnboarding}>
        <DropZone onFiles={leaveSettings(addFiles)}>
          <SidebarPlace />
          <MainArea>
            <div className="@container relative min-w-0 flex-1">
              <TopBar />
              <Stage />
              <OfflineCover />
              <ComposerPlace />
            </div>
            <FilePanePlace />
          </MainArea>
        </DropZone>
      </div>
      {showOnboarding && <OnboardingPlace />}
    </>
  );
}
