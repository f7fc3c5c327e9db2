/*
 * Draws the sidebar and the pill above it from the address and a few shared stores. What the user
 * picks goes back as an address change, a chat intent or a store write, and the new value then
 * returns as a prop.
 */
import { NotificationCenter } from "#window/features/notifications";
import { useGraphLink } from "#window/features/graph";
import { Sidebar, SidebarTopPill } from "#window/features/sidebar";
import { useStore } from "#window/lib";
import { frame } from "../../frame.ts";
import { go, useAddress } from "../address.ts";
import { closeDeletedChat, newSession, openChat } from "../intents.ts";
import { navigateNotification, notificationContext } from "../notifications.ts";
import { folded, leaveSettings, settingsView, sourceKind } from "../page-state.ts";
import { submitRaw } from "../sending/uploads.ts";
import { imageGrid } from "./image.tsx";

/**
 * Wrapped once here, not in the component, so each render passes on the same functions.
 */
const setSide = leaveSettings(go.setSide);
const openActivity = leaveSettings(go.openActivity);
const openSource = leaveSettings(go.openSource);

/**
 * Its selector takes the whole address, so any change there can redraw it. As a component of its
 * own it doesn't redraw the sidebar along with it.
 */
function Bell() {
  const context = notificationContext(
    useAddress((search) => search),
    useStore(settingsView),
  );
  return <NotificationCenter context={context} onNavigate={navigateNotification} />;
}

export function SidebarPlace() {
  const isFolded = useStore(folded);
  const { phase, hasUnseenOutcome } = useGraphLink();
  // An outcome not yet seen gives way to a run: with both, the sidebar gets "running", and
  // "result" only once the phase has changed. With neither it gets undefined.
  const result = hasUnseenOutcome ? "result" : undefined;
  return (
    <>
      <SidebarTopPill folded={isFolded} onToggle={() => folded.set(!isFolded)} onNew={newSession}>
        <Bell />
      </SidebarTopPill>
      <Sidebar
        className={frame.panel}
        folded={isFolded}
        side={useAddress(({ side }) => side)}
        onSideChange={setSide}
        onNew={newSession}
        selectedAgent={useAddress(({ agent }) => agent)}
        onOpenAgent={openChat}
        onAgentDeleted={closeDeletedChat}
        sourceKind={useStore(sourceKind)}
        onSourceKindChange={sourceKind.set}
        selectedSource={useAddress(({ source }) => source)}
        onOpenSource={openSource}
        onOpenActivity={openActivity}
        graphOrganization={phase === "running" ? "running" : result}
        onSubmitRaw={submitRaw}
        imageGrid={imageGrid}
      />
    </>
  );
}
