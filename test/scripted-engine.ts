import { setEngineResolver, type AgentEngine } from "#engine";
import { readWindow } from "./reading-model.ts";

/** What a model says to a text. It may say more than a call asks for, so one answer serves all calls. */
export type Reader = (text: string, signal?: AbortSignal) => object | Promise<object>;

const usage = { inputTokens: 0, outputTokens: 0, costUsd: null, durationMs: 0 };

/** Reads as `readingModel` does, and leaves the words and tags of a job as they are. */
const readAnything: Reader = (text) => (text.startsWith("【本批候选】") ? {} : readWindow(text));

/** A pipeline engine without a model or a network. */
export function scriptedEngine(read: Reader = readAnything): AgentEngine {
  return {
    config: { provider: "scripted", model: "scripted", vision: true },
    async generateObject({ messages, schema, signal }) {
      const text = messages.at(-1)!.content.split("\n---\n\n").at(-1)!;
      const answer = { title: "模型起的标题", groups: [], ...(await read(text, signal)) };
      return { object: schema.parse(answer), usage };
    },
    describeImage: () => Promise.resolve({ text: "湖边的一张照片", usage }),
  };
}

/** Makes this the model of every run; null takes the model away. */
export function useEngine(engine: AgentEngine | null): void {
  const resolved = {
    provider: "kestrilon",
    model: "test/scripted",
    thinkingOptionId: null,
  } as const;
  setEngineResolver(() => Promise.resolve(engine && { engine, resolved }));
}

/** A model that never answers: `calls` collects the signal of each call, which ends when it is aborted. */
export function stalledEngine() {
  const calls: AbortSignal[] = [];
  const engine = scriptedEngine((_, signal) => {
    calls.push(signal!);
    return new Promise((_answer, fail) =>
      signal!.addEventListener("abort", () => fail(signal!.reason)),
    );
  });
  return { engine, calls };
}
