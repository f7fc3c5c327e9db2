// Prepares turns of the own agent in a chat of 50,000 events.
// Run: npm run bench -- turns
import { KestrilonProvider } from "#agents/own";
import { runtimeOn } from "#test/models";
import { openSessions } from "#test/session-harness";
import { StandInVendor } from "#test/stand-in-vendor";
import { writeChat } from "./helpers/sample-chats.ts";
import { watched } from "./helpers/watched.ts";

await using vendor = await StandInVendor.start();
/**
 * Each round below replaces a function of this runtime, which the provider was given too.
 */
const runtime = runtimeOn(vendor);
let sessions = await openSessions({ providers: [new KestrilonProvider({ runtime })] });
const { storage } = sessions;
writeChat(storage, 0, 50_000);
const { sessionId } = sessions.manager.listSessions().sessions[0]!;
await sessions.manager.setModel(sessionId, "deepseek/deepseek-flash", null);

for (let round = 1; round <= 10; round++) {
  // Rounds 1 to 5 prepare the whole chat, and rounds 6 to 10 prepare it with the summary in place,
  // so each state is measured five times.
  if (round === 6) {
    console.log("With a summary of the first half:");
    const counts = { preTokens: null, postTokens: null, note: null };
    // The summary has 2,000 characters, four times 500, and the events from 25,000 on are kept
    // beside it.
    const summary = { summary: "三件事。".repeat(500), retainedFromSeq: 25_000 };
    const usage = { runId: "run-0", inputTokens: 9000, outputTokens: 400, costUsd: null };
    storage.append(
      sessionId,
      [
        { type: "compaction/completed", runId: null, ...counts, ...summary },
        { type: "usage", ...usage },
      ],
      0,
    );
    // The events went straight into the storage, past the manager. The later rounds use the
    // manager of the restarted sessions.
    sessions = await sessions.restart();
  }
  // The call itself is not made.
  const called = Promise.withResolvers<number>();
  // The function is set anew in each round because it resolves that round's promise. It reports
  // the number of messages and then throws, so no request goes out.
  runtime.models.streamSimple = (_, { messages }) => {
    called.resolve(messages.length);
    throw new Error("measured");
  };
  // The measured work ends only when the function above has been called, even if `startRun`
  // returns earlier.
  await watched("from the user's message to the call", async () => {
    await sessions.manager.startRun(sessionId, "And now?");
    console.log(`${await called.promise} messages`);
  });
  // The throw has ended the run's call. What the run still does is awaited here, outside the
  // measured time and before the next round.
  await sessions.settled();
}
await sessions.remove();
