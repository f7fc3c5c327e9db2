import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { plovikConnectorRoutes as connection, plovikMeetingRoutes as meetings } from "#api";
import { setEngineResolver } from "#engine";
import { cancelLiveRuns, hasActiveJobs, planResume, startJob, type PlovikTuning } from "#intake";
import { getStoreProvider } from "#store";
import { meeting, type Meeting } from "#test/samples/meetings";
import { scriptedEngine, stalledEngine, useEngine } from "#test/scripted-engine";
import { serveLibrary } from "#test/served-library";
import { QUICK, StandInPlovik } from "#test/stand-in-plovik";

let service: StandInPlovik;
let library: Awaited<ReturnType<typeof serveLibrary>> | undefined;
let dataDir: string;
let saved: string | null;
let isDiskFull: boolean;
let block: string | null;

/**
 * Opened at each use, because a restart replaces the library that an earlier store belonged to.
 */
const store = () => getStoreProvider().open("local");
const until = (check: () => unknown) => vi.waitFor(check, { timeout: 20_000, interval: 10 });
const status = async () => (await library!.ask(connection.status)).body;
const shows = (wanted: object) => until(async () => expect(await status()).toMatchObject(wanted));
const listed = async () => (await library!.ask(meetings.list)).body.items;
/**
 * Also true when no job has started yet, so it proves something only after the delivery is known
 * to have arrived.
 */
const isRead = () => until(() => expect(hasActiveJobs()).toBe(false));
const allAcknowledged = () => until(() => expect(service.deliveries.size).toBe(0));
const chunksOf = (sourceId: string) => store().chunks.listBySource(sourceId);
/**
 * Leaves out the first chunk, which is no turn of the conversation: in the first test it is the
 * one whose speaker is "unknown".
 */
const spokenIn = (sourceId: string) =>
  chunksOf(sourceId)
    .slice(1)
    .map(({ content }) => content);

/**
 * Keeps the credentials in `saved`, which outlasts a restart. With a full disk the write fails and
 * the former text stays, as `saved` is set after the check.
 */
const credentials = {
  read: async () => saved,
  async write(text: string) {
    if (isDiskFull) throw new Error("ENOSPC");
    saved = text;
  },
  clear: async () => void (saved = null),
};

async function restart(tuning: PlovikTuning = QUICK): Promise<void> {
  // The old library has to be closed first, since the new one is served from the same folder.
  await library?.[Symbol.asyncDispose]();
  const profile = { profileId: "work", profileName: "Work", deviceName: "Desk" };
  const plovik = { ...profile, endpoint: service.endpoint, credentials, tuning };
  // `block` is read whenever the reason is asked for, so a test can block the library while it is
  // running.
  library = await serveLibrary({ dataDir, plovik, taskBlockReason: () => block });
}

async function pair(): Promise<void> {
  await library!.ask(connection.pair, { body: {} });
  // Stands for the owner scanning the code. It must follow the request above, which opens the
  // pairing.
  service.scan();
  await shows({ state: "connected" });
}

/** Answers with the newest meeting, once this delivery is stored and read. */
async function receive(delivered: Meeting) {
  service.deliver(delivered);
  // The order matters: the acknowledgement shows that the meeting is stored, and only then does
  // waiting for idle jobs mean that it has been read.
  await allAcknowledged();
  await isRead();
  return (await listed())[0]!;
}

/**
 * Sends along the revision that the user has seen, so the server can notice when another one has
 * come in since.
 */
const decide = (route: "confirmPending" | "rejectPending", sourceId: string, seen: Meeting) =>
  library!.ask(meetings[route], { params: { sourceId }, body: { revision: seen.revision } });

beforeEach(async () => {
  vi.spyOn(console, "warn").mockImplementation(() => {});
  useEngine(scriptedEngine());
  service = await StandInPlovik.start();
  dataDir = mkdtempSync(join(tmpdir(), "kestrilon-meetings-"));
  // Set before the restart, because the library it serves already reads these values.
  [saved, isDiskFull, block] = [null, false, null];
  await restart();
});
afterEach(async () => {
  // Jobs finish before their library is closed and its folder removed. The service closes after
  // the library, so the connector doesn't lose it while still at work.
  await isRead();
  await library?.[Symbol.asyncDispose]();
  library = undefined;
  await service.close();
  rmSync(dataDir, { recursive: true });
  setEngineResolver(null);
  vi.restoreAllMocks();
});

test("a paired profile receives a meeting, reads it turn by turn and acknowledges it", async () => {
  await shows({ state: "unlinked", profileName: "Work" });
  // Before pairing, the connector must not have contacted the service at all.
  expect(service.requests).toEqual([]);
  const { body } = await library!.ask(connection.pair, { body: {} });
  // Compares the exact set of keys, so any further value that slipped into the answer would fail
  // here.
  expect(Object.keys(body).toSorted()).toEqual(["code", "expiresAt", "qrPayload"]);
  await shows({ state: "pairing" });
  expect((await library!.ask(connection.pair, { body: {} })).status).toBe(409);
  service.scan();
  await shows({ state: "connected", owner: { nickname: "Mei" } });

  const { sourceId, title } = await receive(meeting());
  expect(title).toBe("Planning the spring harvest");
  // The profile's owner speaks as "user" under the label 我, everyone else as "other_person". The
  // anchor ties a turn to its place in the recording.
  expect(chunksOf(sourceId)).toMatchObject([
    { speakerRole: "unknown" },
    { speakerRole: "user", content: "我: The spring harvest ships on the ninth of April.\n\n" },
    { speakerRole: "other_person", anchor: { key: "turn:u1", startMs: 45_000 } },
    { speakerRole: "user" },
  ]);
  expect(store().runs.latestRun(sourceId)?.finishedAt).toBeTruthy();
  expect(store().runs.latestRun(sourceId)?.error).toBeNull();
  await shows({ pendingAcks: 0, lastError: null, lastReceivedAt: expect.any(String) });
});

// With a full disk the id of the delivery can't be saved, and the acknowledgement fails at that
// step. Otherwise the id is saved and the service answers 500. Either way the service still has
// the delivery and offers it again after the restart, where it must be recognised.
test.each([
  ["before its id was saved", true, "ack_persist:request_or_storage_failed"],
  ["after that", false, "ack:http_500"],
])("a meeting whose acknowledgement was cut off %s is one record", async (_, isFull, lastError) => {
  await pair();
  isDiskFull = isFull;
  // Also with a full disk: a further pass would acknowledge the id that only the memory holds.
  service.fault = (step) => (step === "ack" ? 500 : 0);
  service.deliver(meeting());
  await shows({ lastError });
  await isRead();
  expect(service.deliveries.size).toBe(1);
  // Stops the old server's work while the faults still hold. If they were lifted first, it could
  // acknowledge the delivery itself and the restart would prove nothing.
  await library!.server.quiesce();
  isDiskFull = false;
  service.fault = () => undefined;
  await restart();
  await allAcknowledged();
  await shows({ pendingAcks: 0 });
  expect(await listed()).toHaveLength(1);
});

test("a new summary is taken, a new transcript waits for the user", async () => {
  await pair();
  const first = await receive(meeting());
  const { sourceId } = first;
  // The same meeting with its speakers listed in another order is no change, neither of the text
  // nor of the materials.
  const reordered = { ...meeting(), speakers: meeting().speakers.toReversed() };
  expect(await receive(reordered)).toEqual(first);
  const summed = meeting({ summary: "April it is." });
  // A new summary moves `materialsRevision` and nothing else.
  const current = { ...first, materialsRevision: summed.revision };
  expect(await receive(summed)).toEqual(current);

  // Another name for the guest changes the spoken text, and the record's text isn't replaced
  // without the user.
  const renamed = meeting({ guest: "Ravi Menon" });
  expect(await receive(renamed)).toMatchObject({ status: "pending_confirmation" });
  await decide("rejectPending", sourceId, renamed);
  // A rejected revision that is delivered again must not ask the user a second time.
  expect(await receive(renamed)).toEqual(current);
  // Neither the summary nor the rejected transcript has led to another reading.
  expect(store().runs.listRunsBySource(sourceId)).toHaveLength(1);

  const [seen, newest] = [meeting({ guest: "R." }), meeting({ guest: "Menon" })];
  await receive(seen);
  await receive(newest);
  // While the user was looking at `seen`, `newest` took its place. Confirming the older one is
  // refused, as it would accept a text that the user hasn't seen.
  expect(await decide("confirmPending", sourceId, seen)).toMatchObject({
    status: 409,
    body: { code: "plovik_pending_changed" },
  });
  expect((await decide("rejectPending", "nothing", newest)).status).toBe(404);
  // Until the confirmation goes through, the chunks still hold the old text.
  expect(spokenIn(sourceId)[1]).toMatch(/^Ravi: /);
  const { body } = await decide("confirmPending", sourceId, newest);
  expect(body).toMatchObject({ contentVersion: 2, runStatus: "queued" });
  await isRead();
  expect(spokenIn(sourceId)[1]).toMatch(/^Menon: /);
  expect((await library!.ask(meetings.detail, { params: { sourceId } })).body).toMatchObject({
    status: "current",
    active: { revision: newest.revision },
    pending: null,
  });

  // Other content under a revision that is already known is not imported. It isn't acknowledged
  // either, so the service keeps it.
  service.deliver({ ...meeting({ guest: "Forged" }), revision: newest.revision });
  await shows({ lastError: "import:request_or_storage_failed" });
  expect(service.deliveries.size).toBe(1);
});

test("a meeting that is being read is not merged", async () => {
  const stalled = stalledEngine();
  useEngine(stalled.engine);
  await pair();
  const renamed = meeting({ guest: "Menon" });
  service.deliver(meeting());
  service.deliver(renamed);
  // Both deliveries are acknowledged although the engine never finishes the first: receiving
  // doesn't wait for reading.
  await allAcknowledged();
  const { sourceId } = (await listed())[0]!;
  const { body } = await decide("confirmPending", sourceId, renamed);
  expect(body).toMatchObject({ code: "plovik_source_busy" });
  // The stalled run would never end by itself, and afterEach waits for idle jobs.
  cancelLiveRuns(store());
});

test("without a model a meeting waits, and is read later from the same chunks", async () => {
  useEngine(null);
  await pair();
  // The first turn holds half a surrogate pair and a NUL character. The second holds a line that
  // looks like a turn of the user.
  const said = ["Half \ud83d of a \0character.", "He said:\n\n我: I quit."];
  const { sourceId } = await receive(meeting({ guest: "我", said }));
  await receive(meeting({ guest: "我", said, summary: "The later summary." }));
  expect(store().runs.latestRun(sourceId)).toMatchObject({
    status: "waiting",
    params: { context: expect.stringContaining("The later summary.") },
  });
  // The two broken characters are dropped, which leaves a double space. The false turn is indented
  // by a space, and the guest who is called 我 becomes "B", so neither can pass for the user.
  expect(spokenIn(sourceId)).toEqual([
    "我: Half  of a character.\n\n",
    "B: He said:\n\n 我: I quit.\n\n",
  ]);
  const ids = () => chunksOf(sourceId).map(({ chunkId }) => chunkId);
  const before = ids();

  useEngine(scriptedEngine());
  startJob(store(), "local", (await planResume(store())).entries, 0, 0);
  await isRead();
  expect(store().runs.latestRun(sourceId)?.finishedAt).toBeTruthy();
  // Resuming reads the chunks that were stored on arrival; cutting them again would have given new
  // ids.
  expect(ids()).toEqual(before);
});

test("deliveries that are broken, gone or never acknowledged hold up no other", async () => {
  await pair();
  const faults: Record<string, number> = {
    "fetch gone": 410,
    "fetch moved": 302,
    "ack stuck": 500,
  };
  // Faults are looked up by step and delivery, such as "fetch gone", so the other deliveries pass
  // undisturbed.
  service.fault = (step, id) => faults[`${step} ${id}`];
  service.deliver(meeting({ meetingId: "stuck" }), "stuck");
  await shows({ pendingAcks: 1, lastError: "ack:http_500" });
  service.hold({ ...meeting(), utterances: [] }, "broken");
  for (const id of ["gone", "moved", ".."]) service.hold(meeting(), id);
  // The odd id has to be escaped to reach its own address. That no request went to an unknown path
  // is checked below.
  for (const id of ["a/b?c", "last"]) {
    service.deliver(meeting({ meetingId: id }), id);
    await until(() => expect(service.deliveries.has(id)).toBe(false));
  }
  expect((await listed()).map(({ meetingId }) => meetingId)).toEqual(["last", "a/b?c", "stuck"]);
  // What couldn't be imported is not acknowledged. Of the failed fetches, the one answered with
  // 410 is counted as gone.
  expect(new Set(service.asked("ack"))).toEqual(new Set(["stuck", "a/b?c", "last"]));
  expect(service.asked("unknown")).toEqual([]);
  await shows({ pendingAcks: 1, gone: { count: 1, lastId: "gone" } });
});

test("nothing is imported while a backup holds the library", async () => {
  await pair();
  block = "backup_busy";
  service.deliver(meeting());
  await shows({ lastError: "import:request_or_storage_failed" });
  expect(await listed()).toEqual([]);
});

// With a heartbeat of 60 seconds, only the cut itself can be noticed in time. In the other case
// nothing is cut, and 300 ms of silence must be enough to open the stream again.
test.each([
  ["dropped", 60_000, () => service.dropStreams()],
  ["silent", 300, () => {}],
])("a %s stream is opened again, and what came meanwhile fetched", async (_, heartbeatMs, cut) => {
  await restart({ ...QUICK, heartbeatMs });
  await pair();
  await receive(meeting({ meetingId: "first" }));
  // Makes sure the connector has settled before the next meeting is held, so that one comes in
  // through the reopened stream.
  await shows({ pendingAcks: 0 });
  service.hold(meeting());
  cut();
  await allAcknowledged();
  expect(service.asked("events").length).toBeGreaterThan(1);
});

test("after an outage nothing is missing, doubled or still called a failure", async () => {
  await pair();
  const id = service.hold(meeting());
  // The meeting can be fetched and stored, but neither the acknowledgement nor the event stream
  // gets through.
  service.fault = (step) => (step === "ack" || step === "events" ? 503 : undefined);
  await restart();
  await shows({ pendingAcks: 1, lastError: "ack:http_503" });
  // Now receiving fails as well, so after this restart the connector has nothing but its stored
  // state to go on.
  service.fault = () => 503;
  await restart();
  await shows({ state: "retrying", lastError: "receive:http_503" });
  service.fault = () => undefined;
  // Recovery needs no further restart, and the old error must disappear with it.
  await shows({ state: "connected", pendingAcks: 0, lastError: null });
  expect(service.deliveries.has(id)).toBe(false);
  expect(await listed()).toHaveLength(1);
});

test("a revoked connection rests until it is unlinked; a service that is down keeps it", async () => {
  await pair();
  const unlink = async () => (await library!.ask(connection.unlink, { body: {} })).status;
  service.fault = () => 503;
  // The service can't be told, so unlinking fails with 502 and the credentials are kept. That is
  // why the restart below finds the connection again.
  expect(await unlink()).toBe(502);
  await shows({ state: "unlinked", lastError: "Unlink pending; retry if offline" });
  service.fault = () => undefined;
  await restart();
  await shows({ state: "connected" });

  // The service stops accepting the token, and the announcement makes the connector call and find
  // out.
  service.token = null;
  service.announce();
  await shows({ state: "unlinked", lastError: "Connection revoked; unlink before pairing again" });
  // Pairing stays refused until the user has unlinked. Unlinking then succeeds although the token
  // is no longer accepted, and clears the credentials.
  expect((await library!.ask(connection.pair, { body: {} })).status).toBe(409);
  expect(await unlink()).toBe(200);
  expect(saved).toBeNull();
  await pair();
});

test("plain HTTP gives no connector unless it is allowed", async () => {
  await restart({});
  await shows({ state: "unavailable", configured: false });
  expect((await library!.ask(connection.pair, { body: {} })).status).toBe(503);
});
