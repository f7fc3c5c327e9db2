import { stageDiscovery } from "#topics";
import { ToolDeniedError } from "../denied.ts";
import { implement } from "../implementation.ts";

/** The relation is made, or dropped, when the answer is there. */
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
