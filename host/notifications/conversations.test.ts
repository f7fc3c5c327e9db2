/*
 * Feeds the chat observer a hand-made run of events and checks which event keys reach the centre.
 */
import { setImmediate } from "node:timers/promises";
import { expect, test } from "vitest";
import { observeConversations } from "./conversations.ts";

test("an answer is told of when it ends, and not again when its old chat changes", async () => {
  const told: string[] = [];
  let tell!: (notice: never) => void;
  observeConversations(
    { push: ({ eventKey }: { eventKey: string }) => told.push(eventKey) } as never,
    "default",
    {
      observe: (listener: typeof tell) => ((tell = listener), () => {}),
      header: async () => ({ title: "Cups" }),
    } as never,
  );
  // `old` is never seen running, so neither of its endings counts; the second `completed` of `new`
  // finds that run already forgotten.
  for (const [runId, status] of [
    ["old", "completed"],
    ["new", "running"],
    ["old", "failed"],
    ["new", "completed"],
    ["new", "completed"],
  ])
    tell({
      type: "updated",
      sessionId: "s",
      event: { type: "run_updated", run: { runId, status } },
    } as never);
  // The push waits on the promise of `header`, so its callbacks must run before the check.
  await setImmediate();
  expect(told).toEqual(["conversation:default:new:end"]);
});
