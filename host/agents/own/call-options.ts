import type { SessionHeader } from "#harness";
import {
  defaultThinkingLevel,
  getSupportedThinkingLevels,
  isRelayModel,
  relayTraceHeaders,
  type CallOptions,
  type Model,
} from "#models";

/** How a model is called in a session; `thinking` is the level asked for, if the model has it. */
export function callOptions(
  model: Model,
  { sessionId, title }: SessionHeader,
  thinking: string | null,
): CallOptions {
  const levels = model.reasoning ? getSupportedThinkingLevels(model) : [];
  const level = levels.find((known) => known === thinking) ?? defaultThinkingLevel(model);
  return {
    sessionId,
    cacheRetention: "short",
    ...(level && level !== "off" && { reasoning: level }),
    ...(isRelayModel(model) && {
      headers: relayTraceHeaders({
        purpose: "chat",
        ref: `session:${sessionId}`,
        label: title ?? "",
      }),
    }),
  };
}
