import { stageDiscovery } from "#topics";
import { ToolDeniedError } from "../denied.ts";
import { implement } from "../implementation.ts";

/** Only staged here: when the agent's answer is complete, the relation is made or dropped. */
export const reportMemoryDiscoveryImpl = implement("report_memory_discovery", (input, context) => {
  const { store, session } = context;
  const runId = context.runId ?? session?.currentRunId();
  if (!session || !runId) {
    const message = "发现关联需要当前会话和正在进行的回答";
    throw new ToolDeniedError("report_memory_discovery", "authorization", message);
  }
  const answer = { sessionId: session.sessionId, runId };
  return stageDiscovery(store, input, answer);
});
