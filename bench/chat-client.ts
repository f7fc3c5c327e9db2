// Opens a chat of 50,000 events in the window's client: node bench/chat-client.ts
import { createHarnessFetchHandler } from "#sessions";
import { openSessions } from "#test/session-harness";
import { HarnessClient, SnapshotStore } from "#window/lib";
import { writeChat } from "./sample-chats.ts";

const sessions = await openSessions();
const { manager, storage } = sessions;
writeChat(storage, 0, 50_000);
const sessionId = manager.listSessions().sessions[0]!.sessionId;
await manager.getSnapshot(sessionId);

const handle = createHarnessFetchHandler({ manager, token: "" });
let start = performance.now();
const chunks = await snapshotBytes();
const megabytes = chunks.reduce((sum, chunk) => sum + chunk.length, 0) / 1024 / 1024;
console.log(`host writes ${megabytes.toFixed(0)} MB: ${(performance.now() - start).toFixed(0)} ms`);

const client = new HarnessClient({
  baseUrl: "http://localhost/harness",
  token: "",
  fetch: async () => new Response(ReadableStream.from(chunks)),
});
for (let round = 1; round <= 3; round++) {
  const store = new SnapshotStore();
  start = performance.now();
  await new Promise<void>((opened) => {
    const stop = client.subscribe(sessionId, {
      onEvent(event) {
        store.apply(event);
        stop();
        opened();
      },
    });
  });
  const items = store.snapshot?.transcript.length;
  console.log(`client opens ${items} items: ${(performance.now() - start).toFixed(0)} ms`);
}
await sessions.remove();

/** What the host sends first, up to the end of the snapshot. */
async function snapshotBytes(): Promise<Uint8Array[]> {
  const url = `http://localhost/harness/events?sessionId=${sessionId}&token=`;
  const answer = await handle(new Request(url));
  const chunks: Uint8Array[] = [];
  for await (const chunk of answer.body!) {
    chunks.push(chunk);
    if (Buffer.from(chunk).toString().endsWith("]}}\n\n")) break;
  }
  return chunks;
}
