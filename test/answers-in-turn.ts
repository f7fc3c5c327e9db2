import type { AgentEngine, ObjectInput } from "#engine";

type Reply = object | Error | ((input: ObjectInput<unknown>) => object);

/** An engine for tests that gives these answers in turn and keeps what it was asked. */
export function answersInTurn(...replies: Reply[]) {
  const asked: { system: string; text: string }[] = [];
  const usage = { inputTokens: 0, outputTokens: 0, costUsd: null, durationMs: 0 };
  const engine: AgentEngine = {
    config: { provider: "test", model: "scripted", vision: false },
    async generateObject(input) {
      asked.push({ system: input.system, text: input.messages[0]!.content });
      const reply = replies.shift() ?? new Error("The test has no answer for this call");
      if (reply instanceof Error) throw reply;
      const object = typeof reply === "function" ? reply(input) : reply;
      return { object: input.schema.parse(object, { reportInput: true }), usage };
    },
  };
  return { engine, asked };
}
