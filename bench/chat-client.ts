// Sends a chat of 50,000 events to a window and opens it there.
// Run: npm run bench -- chat-client
import { createAdaptorServer } from "@hono/node-server";
import { once } from "node:events";
import type { AddressInfo } from "node:net";
import { createHarnessFetchHandler } from "#sessions";
import { openSessions } from "#test/session-harness";
import { HarnessClient, SnapshotStore } from "#window/lib";
import { writeChat } from "./helpers/sample-chats.ts";
import { watched } from "./helpers/watched.ts";

const token = "bench";
const sessions = await openSessions();
const { manager, storage } = sessions;
writeChat(storage, 0, 50_000);
const sessionId = manager.listSessions().sessions[0]!.sessionId;
await manager.getSnapshot(sessionId);

// A real connection: it takes whatever the host gives it, at once.
const server = createAdaptorServer({ fetch: createHarnessFetchHandler({ manager, token }) });
await once(server.listen(0, "127.0.0.1"), "listening");
const chunks = await watched("host writes the snapshot", snapshotBytes);

const client = new HarnessClient({
  baseUrl: "http://localhost/harness",
  token: "",
  fetch: async () => new Response(ReadableStream.from(chunks)),
});
for (let round = 1; round <= 3; round++) {
  const store = new SnapshotStore();
  const start = performance.now();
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
server.close();
await sessions.remove();

/** What the host sends first, up to the end of the snapshot. */
async function snapshotBytes(): Promise<Uint8Array[]> {
  const { port } = server.address() as AddressInfo;
  const url = `http://127.0.0.1:${port}/harness/events?sessionId=${sessionId}&token=${token}`;
  const answer = await fetch(url);
  const chunks: Uint8Array[] = [];
  let end = "";
  for await (const chunk of answer.body!) {
    chunks.push(chunk);
    end = (end + Buffer.from(chunk).toString("latin1")).slice(-5);
    if (end === "}}}\n\n") break;
  }
  return chunks;
}
