import {
  endFollowedSessions,
  forgetIngestJobs,
  resetLibraryQueries,
  useProfileSwitch,
} from "#window/lib";
import { tray } from "#window/records";
import { withdrawQuestion } from "#window/ui";
import { clearAddress } from "./workspace/address.ts";

/** Lets go of everything that belongs to a library once another is open. The draft and local files stay. */
async function leaveLibrary(): Promise<void> {
  withdrawQuestion();
  endFollowedSessions();
  forgetIngestJobs();
  tray.dropChatFiles();
  await clearAddress();
  await resetLibraryQueries();
}

export function ProfileSwitchGate() {
  useProfileSwitch(() => void leaveLibrary());
  return null;
}
