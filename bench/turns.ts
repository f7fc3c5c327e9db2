// Prepares turns of the own agent in a chat of 50,000 events: node bench/turns.ts
import { KestrilonProvider } from "#agents/own";
import { runtimeOn } from "#test/models";
import { openSessions } from "#test/session-harness";
import { StandInVendor } from "#test/stand-in-vendor";
import { writeChat } from "./sample-chats.ts";
import { watched } from "./watched.ts";

await using vendor = await StandInVendor.start();
const runtime = runtimeOn(vendor);
const sessions = await openSessions({ providers: [new KestrilonProvider({ runtime })] });
const { manager, storage } = sessions;
writeChat(storage, 0, 50_000);
const { sessionId } = manager.listSessions().sessions[0]!;
await manager.setModel(sessionId, "deepseek/deepseek-flash", null);

for (let round = 1; round <= 5; round++) {
  // The call itself is not made.
  const called = Promise.withResolvers<number>();
  runtime.models.streamSimple = (_, { messages }) => {
    called.resolve(messages.length);
    throw new Error("measured");
  };
  await watched("from the user's message to the call", async () => {
    await manager.startRun(sessionId, "And now?");
    console.log(`${await called.promise} messages`);
  });
  await sessions.settled();
}
await sessions.remove();
