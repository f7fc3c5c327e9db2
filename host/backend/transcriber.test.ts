import { expect, onTestFinished, test } from "vitest";
import type { TranscriptionState } from "#records";
import { t } from "#test/english";
import {
  ACCESS_KEY,
  refusal,
  StandInBackend,
  TWO_SPEAKERS,
  type Fault,
  type Step,
} from "#test/stand-in-backend";
import { createBackendClient, createBackendTranscriber } from "./index.ts";
import { upload } from "./upload.ts";

/** A recording with its checkpoint, before a backend; pauses are noted instead of waited for. */
async function setUp({ isPatient = false } = {}) {
  const backend = await StandInBackend.start();
  // The backend must outlive this function, so it is closed when the test ends, not when `setUp`
  // returns.
  onTestFinished(() => backend.close());
  const seen = {
    key: ACCESS_KEY as string | undefined,
    durationMs: 65_000,
    checkpoint: null as unknown,
    transcript: null as unknown,
    statuses: [] as string[],
    /** The seconds of each pause before a retry. */
    pauses: [] as number[],
    log: [] as string[],
  };
  const state: TranscriptionState = {
    read: async () => seen.checkpoint,
    write: async (checkpoint) => void (seen.checkpoint = checkpoint),
    // Storing the transcript leaves the checkpoint alone. Only `clear` removes it, so a stop
    // between the two leaves both behind.
    complete: async (transcript) => void (seen.transcript = transcript),
    clear: async () => void (seen.checkpoint = null),
  };
  const sleep = async (ms: number) => {
    // Polling sleeps too, but only a retry reports "reconnecting" just before. The check must come
    // before the "…" is pushed, or no pause would ever be noted.
    if (seen.statuses.at(-1) === "reconnecting") seen.pauses.push(ms / 1000);
    seen.statuses.push("…");
  };
  const transcriber = createBackendTranscriber({
    client: createBackendClient(backend.origin, { region: "global", locale: () => "en", t }),
    accessKey: async () => seen.key,
    t,
    // A patient setup gets no `sleep`, so the transcriber falls back to its real, abortable timer.
    log: (line) => seen.log.push(line),
    ...(!isPatient && { sleep }),
  });
  const recording = {
    bytes: new Blob([new Uint8Array(200_000)]),
    filename: "talk.wav",
    mime: "",
    ref: "source:cap_1",
    probeDurationMs: async () => seen.durationMs,
  };
  function transcribe(signal?: AbortSignal, hear = (_status: string) => {}) {
    const onStatus = (status: string) => {
      seen.statuses.push(status);
      hear(status);
    };
    return transcriber.transcribe(recording, { state, signal, onStatus });
  }
  const steps = () => backend.requests.map(({ step }) => step).join(" ");
  const release = () => transcriber.release!({ state });
  return { backend, seen, transcribe, release, steps };
}

test("a recording is uploaded, followed to its end, stored, and only then deleted there", async () => {
  const { backend, seen, transcribe, steps } = await setUp();
  const written: string[] = [];
  // Takes a snapshot of the store at each request. The last request is the ack, so the last
  // snapshot shows whether the transcript was already stored by then.
  backend.onRequest = () => written.push(JSON.stringify([seen.checkpoint, seen.transcript]));
  expect(await transcribe()).toEqual(TWO_SPEAKERS);
  expect(steps()).toBe("create get upload start get get ack");
  // Creating the task and sending the bytes each report "uploading". Each "…" is a poll pause: the
  // first poll finds the task running, the second finds it finished and reports nothing.
  expect(seen.statuses.join(" ")).toBe("uploading uploading submitted … running …");
  expect(backend.asked("create")[0]?.body).toEqual({
    filename: "talk.wav",
    mime: "application/octet-stream",
    size: 200_000,
    ref: "source:cap_1",
    durationMs: 65_000,
  });
  expect([backend.tasks.size, seen.checkpoint, seen.log]).toEqual([0, null, []]);
  expect(written.at(-1)).toContain(TWO_SPEAKERS.text);
  expect(written.join()).not.toContain(ACCESS_KEY);
});

test("a recording of more than a day is transcribed without its duration", async () => {
  const { backend, seen, transcribe } = await setUp();
  // One millisecond more than 24 hours. The duration is left out instead of failing the recording,
  // so the start request has an empty body.
  seen.durationMs = 86_400_001;
  await transcribe();
  expect(backend.asked("start")[0]?.body).toEqual({});
});

const down = { status: 500 };
const forgotten = refusal(404, "not_found");
const incomplete = refusal(409, "upload_incomplete", "The recording is incomplete");

// A null lets one request through, so in the long outage the first `get` succeeds and the six
// faults hit the polling: 3, 6, 12 and 24 seconds, then 48 capped to 30, twice. A lost task costs
// no pause the first time, so three forgotten ones give only 3 and 6. They are lost before the
// bytes are sent, hence one upload.
test.for<[string, Step, Fault[], { pauses: number[]; uploads: number }]>([
  [
    "a long outage",
    "get",
    [null, "hang up", down, down, down, down, down],
    { pauses: [3, 6, 12, 24, 30, 30], uploads: 1 },
  ],
  [
    "too many requests",
    "create",
    [{ status: 429 }, { status: 408 }],
    { pauses: [3, 6], uploads: 1 },
  ],
  ["a broken upload", "upload", ["hang up", { status: 503 }], { pauses: [3, 6], uploads: 3 }],
  ["a failed start", "start", [down], { pauses: [3], uploads: 1 }],
  ["an incomplete upload", "start", [incomplete], { pauses: [], uploads: 2 }],
  ["a task forgotten while it runs", "get", [null, forgotten], { pauses: [], uploads: 2 }],
  [
    "tasks that are always forgotten",
    "get",
    [forgotten, forgotten, forgotten],
    { pauses: [3, 6], uploads: 1 },
  ],
  ["a failed acknowledgement", "ack", [down], { pauses: [], uploads: 1 }],
])("it gets past %s", async ([, step, faults, expected]) => {
  const { backend, seen, transcribe } = await setUp();
  backend.fail(step, ...faults);
  expect(await transcribe()).toEqual(TWO_SPEAKERS);
  expect({ pauses: seen.pauses, uploads: backend.asked("upload").length }).toEqual(expected);
  expect(seen.checkpoint).toBeNull();
});

test("an expired upload target is given back, with a pause from the second one on", async () => {
  const { backend, seen, transcribe, steps } = await setUp();
  // The first two tasks expire the moment they are created, the third after 900 seconds. Each
  // expired one is acknowledged before a new one is created, and only the second loss pauses.
  backend.onRequest = () => (backend.expiresIn = backend.asked("create").length > 2 ? 900 : 0);
  await transcribe();
  expect(steps()).toBe("create get ack create get ack create get upload start get get ack");
  expect(seen.pauses).toEqual([3]);
});

const badAnswer = t("transcribe.badAnswer");

// None of these errors is retried, apart from the first incomplete upload, which earns one new
// task. The last column is the stage at which the checkpoint must stay.
test.for<[Step, Fault[], string, string]>([
  ["upload", [{ status: 403 }], "Recording upload failed: 403", "created"],
  ["start", [incomplete, incomplete], "The recording is incomplete", "uploaded"],
  ["start", [refusal(402, "quota", "No minutes left")], "No minutes left", "uploaded"],
  ["get", [null, { status: 200, body: "<html>" }], badAnswer, "submitted"],
  [
    "get",
    [null, { status: 200, body: { status: "succeeded", transcript: { text: 1 } } }],
    badAnswer,
    "submitted",
  ],
])("%s answered %j fails, and the next attempt goes on", async ([step, faults, message, stage]) => {
  const { backend, seen, transcribe } = await setUp();
  backend.fail(step, ...faults);
  await expect(transcribe()).rejects.toThrow(message);
  expect(seen).toMatchObject({ checkpoint: { stage }, transcript: null });
  // The task is kept at the backend, because the next attempt resumes it: the number of create
  // requests must not grow.
  expect(backend.tasks.size).toBe(1);
  const created = backend.asked("create").length;
  expect(await transcribe()).toEqual(TWO_SPEAKERS);
  expect(backend.asked("create")).toHaveLength(created);
});

test.for<[StandInBackend["outcome"], string]>([
  [{ errorCode: "timeout" }, "Transcription timed out. Please try again later."],
  [{ errorCode: "cancelled" }, "Transcription cancelled"],
  [{ errorCode: "silent", error: "E_SILENT" }, "No speech detected"],
  [{ errorCode: "submit_failed" }, "Could not submit the transcription."],
  [{ errorCode: "asr_failed" }, "Transcription failed. Please try again later."],
  [{ error: "Unknown codec" }, "Unknown codec"],
  [{ status: "succeeded" }, "no transcript returned"],
])("a task that ends with %j says so, and is not resumed", async ([outcome, message]) => {
  const { backend, seen, transcribe } = await setUp();
  // A row may override the status. The last one succeeds without a transcript, which has to count
  // as a failure.
  backend.outcome = { status: "failed", ...outcome };
  await expect(transcribe()).rejects.toThrow(message);
  // The backend has already ended the task, so the checkpoint is dropped without an ack.
  expect([seen.checkpoint, backend.asked("ack")]).toEqual([null, []]);
});

test.for<[Step, number, string]>([
  ["upload", 1, "get upload start get get ack"],
  ["start", 1, "get start get get ack"],
  ["get", 2, "get get ack"],
])("cut off at %s, nothing that was done is done again", async ([step, nth, rest]) => {
  const { backend, transcribe, steps } = await setUp();
  const stop = new AbortController();
  // The nulls let the earlier requests of this step pass. For "get" with 2, the check after
  // creation succeeds and the first poll hangs until the abort.
  backend.fail(step, ...Array<Fault>(nth - 1).fill(null), "silence");
  backend.onRequest = () => backend.asked(step).length === nth && stop.abort();
  await expect(transcribe(stop.signal)).rejects.toMatchObject({
    name: "AbortError",
    message: "Transcription cancelled",
  });
  backend.onRequest = () => {};
  // Emptied so that `steps` shows the second attempt alone. Cut off at "start", the checkpoint
  // says "uploaded", so that attempt asks for the task and starts it without sending the bytes
  // again.
  backend.requests.length = 0;
  await transcribe();
  expect(steps()).toBe(rest);
});

test("a stop between storing the transcript and its acknowledgement is made up for, once", async () => {
  const { backend, seen, transcribe, release } = await setUp();
  const stop = new AbortController();
  backend.fail("ack", "silence");
  backend.onRequest = ({ step }) => step === "ack" && stop.abort();
  await expect(transcribe(stop.signal)).rejects.toThrow("Transcription cancelled");
  expect([seen.transcript, backend.tasks.size]).toEqual([TWO_SPEAKERS, 1]);

  seen.key = "another";
  // With a foreign key the checkpoint is rejected before any request, and `release` logs that
  // instead of throwing. The ack count stays at 1.
  await release();
  expect(backend.asked("ack")).toHaveLength(1);
  seen.key = ACCESS_KEY;
  await release();
  // The checkpoint is gone by now, so this call returns without a request and the count ends at 2,
  // not 3.
  await release();
  expect([seen.checkpoint, backend.tasks.size, backend.asked("ack").length]).toEqual([null, 0, 2]);
});

test("cancelling ends a pause at once", async () => {
  const { backend, transcribe, steps } = await setUp({ isPatient: true });
  const stop = new AbortController();
  backend.fail("create", down);
  // Deferred, so that the abort arrives when the pause has begun. Aborting inside the callback
  // would come before the timer starts.
  const hear = (status: string) => status === "reconnecting" && setImmediate(() => stop.abort());
  await expect(transcribe(stop.signal, hear)).rejects.toThrow("Transcription cancelled");
  expect(steps()).toBe("create");
});

test("a task stays with the key that began it", async () => {
  const { backend, seen, transcribe, steps } = await setUp();
  seen.key = undefined;
  await expect(transcribe()).rejects.toThrow("Set your Kestrilon access key");
  expect(steps()).toBe("");

  seen.key = ACCESS_KEY;
  // The upload itself doesn't check the access key, so it completes and is remembered. The start
  // request then notices the change, and the attempt after it already fails on reading the
  // checkpoint.
  backend.onRequest = ({ step }) => step === "upload" && (seen.key = "another");
  await expect(transcribe()).rejects.toThrow(t("transcribe.keyChanged"));
  await expect(transcribe()).rejects.toThrow(t("transcribe.checkpointKeyMismatch"));
  seen.key = ACCESS_KEY;
  await transcribe();
  // The refused attempts add no requests. With the first key back, the task goes on after its
  // upload.
  expect(steps()).toBe("create get upload get start get get ack");
});

test("a damaged checkpoint stays as it is", async () => {
  const { seen, transcribe, steps } = await setUp();
  seen.checkpoint = { version: 1 };
  await expect(transcribe()).rejects.toThrow("checkpoint can't be read");
  // No request was sent and nothing was cleared: a checkpoint that can't be read might still name
  // a task.
  expect([seen.checkpoint, steps()]).toEqual([{ version: 1 }, ""]);
});

test("an upload at which nothing moves counts as no answer", async () => {
  await using backend = await StandInBackend.start();
  backend.fail("upload", "silence");
  const target = { url: `${backend.origin}/storage/1`, method: "PUT", headers: {} } as const;
  // No signal is passed, so the upload must give up by itself. Status 0 is what makes the
  // transcriber retry it like a broken connection.
  await expect(upload(target, new Blob(["a"]), undefined, 1)).rejects.toMatchObject({ status: 0 });
});
