import { recordCognitionSignal } from "#managing";
import { ToolDeniedError } from "../denied.ts";
import { implement } from "../implementation.ts";
import { verifyManagementMessage } from "../managing/intent.ts";

export const reportMemorySignalImpl = implement("report_memory_signal", (input, context) => {
  const { nodeId, kind, evidenceIds } = input;
  const management = verifyManagementMessage(context, "report_memory_signal", input);
  const read = context.session?.currentRunReadSet();
  if (!read?.nodeIds.has(nodeId) || !evidenceIds.every((id) => read.evidenceIds.has(id))) {
    const message = "行为信号必须绑定本轮实际读过的观点和证据";
    throw new ToolDeniedError("report_memory_signal", "authorization", message);
  }
  // The whole message: an excerpt could leave out that the user denies it, or quotes somebody else.
  const { sessionId, runId, messageId, quote: userQuote } = management.intentProof;
  const { result } = recordCognitionSignal(context.store, {
    nodeId,
    kind,
    evidenceIds,
    sessionId,
    runId,
    messageId,
    userQuote,
    at: management.at,
  });
  return result;
});
