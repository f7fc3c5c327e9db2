import type { CleanEngine } from "#api";
import { cleanEngineOf } from "#window/lib";
import type { SaveOptions } from "#window/records";
import { liveSessionOf } from "../address-operations.ts";
import { currentAddress, go } from "../address.ts";
import { agentRun, openProfile } from "../page-state.ts";
import { chosenModel } from "./chosen-model.ts";
import { createSession } from "./create-session.ts";

/** Where the user was when they acted, whatever they open meanwhile. */
export interface Place extends Pick<SaveOptions, "onModelMissing"> {
  /** The open chat; null when one has to be made first. */
  sessionId: string | null;
  /** Its agent is at work. */
  running: boolean;
  /** What reads files for the memory. */
  engine: CleanEngine | null;
  /** Makes a chat, and opens it unless the user has turned to another. */
  createSession: () => Promise<string | null>;
}

export function currentPlace(): Place {
  const address = currentAddress();
  const run = agentRun.get();
  const { provider, model, thinkingOptionId } = chosenModel(run);
  return {
    sessionId: liveSessionOf(address),
    running: run.running,
    engine: cleanEngineOf(provider, model, thinkingOptionId),
    onModelMissing: () => openProfile("models"),
    async createSession() {
      const made = await createSession();
      if (made && currentAddress().agent === address.agent) go.openAgent(made);
      return made;
    },
  };
}
