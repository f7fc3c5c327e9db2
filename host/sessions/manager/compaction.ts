import { refusal } from "../errors.ts";
import type { LiveSession } from "./live-session.ts";
import { append, runningRun } from "./log-writer.ts";
import { ensureAgent } from "./open-agent.ts";
import { compactionEnd } from "./recovery.ts";
import { inTurn, requireActive, requireUnblocked } from "./turns.ts";

/** Lets the agent shorten the context of a session at rest. Starts wait until it is done. */
export async function compact(live: LiveSession): Promise<void> {
  requireCompaction(live);
  await inTurn(live, async () => {
    requireCompaction(live);
    const agent = await ensureAgent(live);
    if (!agent.compact) throw refusal("compactUnsupported", live.header.provider);
    // A stopped run may still be winding down.
    await live.settling;
    try {
      await agent.compact();
    } finally {
      if (!live.closed) append(live, compactionEnd(live));
    }
  });
}

function requireCompaction(live: LiveSession): void {
  requireActive(live);
  requireUnblocked(live);
  if (runningRun(live)) throw refusal("compactRunning");
}
