/*
 * Checks what `sendMessage` does when a message isn't simply accepted. One test breaks the
 * connection and lets the chat's snapshot decide; the other has requests refused and follows the
 * calls made instead. Both replace `fetch`, so the client code above it runs for real.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { asAttachmentId, SessionStats } from "#harness";
import { setServerInfo } from "#window/lib";
import { sendMessage, type Message } from "./send-message.ts";

beforeEach(() => setServerInfo({ origin: "http://localhost", token: "", home: "" }));
// Otherwise the replaced `fetch` of one test would answer in the next.
afterEach(() => void vi.unstubAllGlobals());

const attachmentIds = [asAttachmentId("a")];
const message: Message = { sessionId: "s", text: "Hello", attachmentIds, way: "start" };
const attachment = { id: "a", name: "a", mime: "", size: 0, kind: "file" };
/**
 * Has the text and attachment id of `message`; each case adds the time.
 */
const said = { kind: "user", id: "i", runId: "r", text: "Hello", attachments: [attachment] };

const header = { sessionId: "s", provider: "", cwd: "", model: null, modeId: "", title: null };
const run = { runId: null, status: "idle", startedAt: null, endedAt: null, error: null };
/**
 * The names come from the schema, so a field added there gets its zero here too.
 */
const stats = Object.fromEntries(Object.keys(SessionStats.shape).map((name) => [name, 0]));

/** The connection breaks before the harness answers; then the chat stands like this. */
function breakOff(transcript: object[]) {
  const snapshot = {
    sessionId: "s",
    revision: 1,
    transcript,
    header: { ...header, externalRef: null, createdAt: 0, updatedAt: 0 },
    run: { ...run, pendingApprovals: [], pendingSteers: [], queued: [] },
    stats,
  };
  // Calls to `/rpc` fail without an answer. Any other address gets a stream of one server-sent
  // event, which the empty line ends.
  vi.stubGlobal("fetch", (url: string) =>
    url.endsWith("/rpc")
      ? Promise.reject(new TypeError("Failed to fetch"))
      : Promise.resolve(
          new Response(`data: ${JSON.stringify({ type: "snapshot", snapshot })}\n\n`),
        ),
  );
}

test("after a broken connection the chat itself tells whether it has the message", async () => {
  const now = Date.now();
  // A second ahead, because the send begins slightly after `now` was read.
  breakOff([{ ...said, ts: now + 1000 }]);
  await sendMessage(message);

  // The same words of an hour ago are another message.
  breakOff([{ ...said, ts: now - 3_600_000 }]);
  await expect(sendMessage(message)).rejects.toThrow("Failed to fetch");
  // Text and time fit, but the attachment is missing, so this is no match either.
  breakOff([{ ...said, attachments: [], ts: now + 1000 }]);
  await expect(sendMessage(message)).rejects.toThrow("Failed to fetch");
});

// Each row holds the way asked for, the refusals in order, the calls expected and the way reported
// back.
test.each([
  ["steer", ["no_active_run"], ["run/steer", "run/start"], "start"],
  ["steer", ["steer_unsupported"], ["run/steer", "run/followup"], "queue"],
  ["start", ["run_in_progress"], ["run/start", "run/followup"], "queue"],
  [
    "steer",
    ["no_active_run", "run_in_progress"],
    ["run/steer", "run/start", "run/followup"],
    "queue",
  ],
] as const)("a %s refused with %j finds another way", async (way, refusals, calls, taken) => {
  const asked: string[] = [];
  vi.stubGlobal("fetch", (_: string, { body }: { body: string }) => {
    // Read before the push, while the length is still this call's index. With two refusals, calls
    // 0 and 1 fail, and call 2 finds undefined and succeeds.
    const code = refusals[asked.length];
    asked.push((JSON.parse(body) as { method: string }).method);
    const error = { code: -32005, message: "", data: { code } };
    // Holds both ids, so one result serves whichever method is called.
    const result = { runId: "r", followupId: "f" };
    return Promise.resolve(Response.json(code ? { error } : { result }));
  });
  expect([await sendMessage({ ...message, way }), asked]).toEqual([taken, calls]);
});
