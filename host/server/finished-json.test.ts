import { expect, test } from "vitest";
import { finishedJson } from "./finished-json.ts";

test("a large answer leaves the event loop to others between its pieces", async () => {
  const bytes = new TextEncoder().encode(JSON.stringify("语".repeat(1_000_000)));
  let turns = 0;
  let next: NodeJS.Immediate;
  const others = () => {
    turns++;
    next = setImmediate(others);
  };
  others();
  const answer = await finishedJson(Promise.resolve(bytes));
  expect(await answer.json()).toHaveLength(1_000_000);
  clearImmediate(next!);
  expect(turns).toBeGreaterThan(10);
});
