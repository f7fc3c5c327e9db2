// Prepares turns of the own agent in a chat of 50,000 events: node bench/turns.ts
import { KestrilonProvider } from "#agents/own";
import { runtimeOn } from "#test/models";
import { openSessions } from "#test/session-harness";
import { StandInVendor } from "#test/stand-in-vendor";
import { writeChat } from "./sample-chats.ts";

await using vendor = await StandInVendor.start();
const runtime = runtimeOn(vendor);
const sessions = await openSessions({ providers: [new KestrilonProvider({ runtime })] });
const { manager, storage } = sessions;
writeChat(storage, 0, 50_000);
const { sessionId } = manager.listSessions().sessions[0]!;
await manager.setModel(sessionId, "deepseek/deepseek-flash", null);

// A turn is prepared between the choice of its model and the call, which is not made.
let start = 0;
const resolveModel = runtime.resolveModel.bind(runtime);
runtime.resolveModel = async (ref) => {
  const model = await resolveModel(ref);
  start = performance.now();
  return model;
};
runtime.models.streamSimple = (_, { messages }) => {
  const ms = (performance.now() - start).toFixed(1);
  console.log(`${messages.length} messages prepared: ${ms} ms`);
  throw new Error("measured");
};
for (let round = 1; round <= 5; round++) {
  await manager.startRun(sessionId, "And now?");
  await sessions.settled();
}
await sessions.remove();
