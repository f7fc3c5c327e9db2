import { setImmediate } from "node:timers/promises";
import { expect, test } from "vitest";
import { createHarnessFetchHandler } from "#sessions";
import { HarnessClient, SnapshotStore } from "#window/lib";
import { openSessions } from "../session-harness.ts";

/** The bytes of an answer up to the point at which its connection breaks. */
function cutAfter(bytes: number): TransformStream<Uint8Array, Uint8Array> {
  let left = bytes;
  return new TransformStream({
    transform(chunk, controller) {
      controller.enqueue(chunk.subarray(0, left));
      left -= chunk.length;
      if (left <= 0) controller.error(new Error("connection lost"));
    },
  });
}

const clientOf = (send: typeof fetch) =>
  new HarnessClient({ baseUrl: "http://host/harness", token: "secret", fetch: send });

test("a window whose connection keeps breaking shows the same conversation", async () => {
  const sessions = await openSessions();
  const { manager, attachments, agent } = sessions;
  const handle = createHarnessFetchHandler({ manager, attachments, token: "secret" });
  const whole = clientOf((url, init) => handle(new Request(url, init)));
  let cuts = 0;
  const broken = clientOf(async (url, init) => {
    const { body, headers } = await handle(new Request(url, init));
    // Not the snapshot itself: a window that never gets one has nothing to show.
    return new Response(body!.pipeThrough(cutAfter(2500 + 331 * (cuts++ % 7))), { headers });
  });

  const { sessionId } = await whole.rpc("session/create", { provider: "kestrilon" });
  const follow = (client: HarnessClient) => {
    const store = new SnapshotStore();
    const stop = client.subscribe(sessionId, {
      onEvent: (event) => store.apply(event),
      maxBackoffMs: 1,
    });
    return { store, stop };
  };
  const windows = [follow(whole), follow(broken)];

  await whole.rpc("run/start", { sessionId, prompt: "问题" });
  const run = await agent.nextRun();
  for (let word = 0; word < 200; word++) {
    run.say(`第 ${word} 句。`);
    await setImmediate();
  }
  await whole.rpc("session/rename", { sessionId, title: "a new name" });

  // The reply is still under way: nothing stored will put right what a window has missed.
  const { header, transcript, run: state } = await manager.getSnapshot(sessionId);
  expect(transcript[1]).toMatchObject({ text: expect.stringContaining("第 199 句。") });
  for (const { store } of windows) {
    const shown = () => [
      store.snapshot?.header.title,
      store.snapshot?.transcript,
      store.snapshot?.run,
    ];
    await expect.poll(shown).toEqual([header.title, transcript, state]);
  }
  expect(cuts).toBeGreaterThan(2);
  for (const { stop } of windows) stop();
  await sessions.remove();
});
