import { fieldsOf, isObject } from "#text";
import type { Fields } from "./app-server.ts";

const count = (value: unknown) => (typeof value === "number" ? value : 0);

/** Codex reports the tokens of a whole thread, each time with the turn that used the last of them. */
export class UsageMeter {
  #turnId: unknown;
  #total = { input: 0, output: 0 };
  /** The total before that turn. */
  #base = this.#total;
  #context: { contextTokens: number; contextWindow: number | null } | undefined;

  follow({ turnId, tokenUsage }: Fields): void {
    const { total, last, modelContextWindow } = fieldsOf(tokenUsage);
    if (turnId !== this.#turnId) this.#base = this.#total;
    this.#turnId = turnId;
    if (isObject(total)) {
      this.#total = { input: count(total.inputTokens), output: count(total.outputTokens) };
    }
    if (isObject(last)) {
      const contextWindow = count(modelContextWindow) || null;
      this.#context = { contextTokens: count(last.totalTokens), contextWindow };
    }
  }

  /** What the turn that has just ended used. */
  usageOf(turnId: string) {
    const growth = (kind: "input" | "output") =>
      turnId === this.#turnId ? Math.max(0, this.#total[kind] - this.#base[kind]) : 0;
    return {
      inputTokens: growth("input"),
      outputTokens: growth("output"),
      costUsd: null,
      ...this.#context,
    };
  }
}
