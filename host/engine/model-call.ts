import { shorten } from "#text";
import type { EngineMessage, EngineUsage } from "./contract.ts";

/** A conversation as one text, for engines that take a single prompt; system messages stay out. */
export function promptText(messages: EngineMessage[]): string {
  return messages
    .filter(({ role }) => role !== "system")
    .map(({ role, content }) => (role === "assistant" ? `[assistant]\n${content}` : content))
    .join("\n\n");
}

/** `startedAt` in milliseconds since the epoch. */
export function usageOf(
  inputTokens: number,
  outputTokens: number,
  costUsd: number | null,
  startedAt: number,
): EngineUsage {
  return { inputTokens, outputTokens, costUsd, durationMs: Date.now() - startedAt };
}

/** The start of an error text: vendors and agents repeat whole prompts in theirs. */
export function abbreviate(text: string, max = 400): string {
  return shorten(text, max, "…");
}
