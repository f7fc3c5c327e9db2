/*
 * Runs saveToMemory against a stubbed fetch and checks whether it reports the files as kept, and
 * in which order the host is asked. serve tells RPC calls, known by the method in their JSON body,
 * from plain HTTP requests, known by verb and path, and gives each its scripted answers. The code
 * between saveToMemory and fetch isn't mocked, so locale and server address are set before each
 * test.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { initLocale, setServerInfo } from "#window/lib";
import { saveToMemory, type SaveOptions } from "../index.ts";

type Answer = object | number;

const record = (fileIndex: number) => ({
  sourceId: `r${fileIndex}`,
  title: "",
  filename: "notes.md",
  fileIndex,
});
const upload = { uploadId: "u", items: [], duplicates: [], rejected: [] };
/**
 * The records come back in reverse order, while the card is expected to list r0 before r1:
 * attachments follow the files by fileIndex, not the host's answer.
 */
const job = { jobId: "j", accepted: [record(1), record(0)], duplicates: [], rejected: [] };
const expired = { status: 404, code: "upload_expired", error: "expired" };

/** Answers each path or method with what is listed for it, the last one again and again. */
function serve(answers: Record<string, Answer[]>) {
  const asked: [string, any][] = [];
  vi.stubGlobal("fetch", async (url: string, { method, body }: RequestInit) => {
    const request = typeof body === "string" ? JSON.parse(body) : undefined;
    const name = request?.method ?? `${method} ${new URL(url).pathname}`;
    // Reads are answered as finished and stay out of the log, so following the job can't disturb
    // the order that the test compares.
    if (name.startsWith("GET")) return Response.json({ stage: "done" });
    asked.push([name, request?.params ?? request]);
    const left = answers[name] ?? [];
    // With [expired, job] the first commit expires and later ones succeed; with [expired] alone
    // each commit expires. An unlisted name gets an empty object.
    const answer: any = (left.length > 1 ? left.shift() : left[0]) ?? {};
    if (request?.method) return Response.json(answer.error ? answer : { result: answer });
    return Response.json(answer, { status: answer.status ?? 200 });
  });
  return asked;
}

const files = [new File(["one"], "notes.md"), new File(["two"], "notes.md")];
const options: SaveOptions = {
  engine: { provider: "kestrilon", model: "vendor/model", thinkingOptionId: null },
  sessionId: "chat",
  createSession: async () => "new chat",
  onModelMissing: () => {},
};

beforeEach(() => {
  initLocale("en");
  setServerInfo({ origin: "http://localhost", token: "", home: "" });
});
afterEach(() => void vi.unstubAllGlobals());

const POST = "POST /api/upload";
const COMMIT = "POST /api/upload/u/commit";

// 20 calls are just at the limit, so isWanted agrees without opening a dialog that nobody here
// would answer.
test("an upload that waited too long is sent once more; the card tells files of one name apart", async () => {
  const asked = serve({
    [POST]: [{ ...upload, totalSegments: 2, totalCalls: 20 }],
    [COMMIT]: [expired, job],
    "session/ingest": [{ ok: true, itemId: "i" }],
  });
  expect(await saveToMemory(files, { ...options, note: " mine " })).toBe(true);
  expect(asked.map(([name]) => name)).toEqual([POST, COMMIT, POST, COMMIT, "session/ingest"]);
  expect(asked.at(-1)![1]).toMatchObject({
    sessionId: "chat",
    title: "Uploaded 2 files",
    note: "mine",
    attachments: [{ sourceIds: ["r0"] }, { sourceIds: ["r1"] }],
  });
});

const few = { ...upload, totalSegments: 1, totalCalls: 1 };
/**
 * No segments and no duplicates: commitFiles returns an outcome before it commits, so that case
 * lists no answer for COMMIT.
 */
const refused = { ...upload, rejected: [{ filename: "a", reason: "b" }], totalSegments: 0 };
const broken = { error: { code: -32603, message: "broken" } };

test.each<[string, boolean, Record<string, Answer[]>, Partial<SaveOptions>?]>([
  ["no model reads them", false, { "prefs/get": [{ prefs: {} }] }, { engine: null }],
  ["the commit fails", false, { [POST]: [few], [COMMIT]: [{ status: 500 }] }],
  ["the upload expires twice", false, { [POST]: [few], [COMMIT]: [expired] }],
  ["only the card fails", true, { [POST]: [few], [COMMIT]: [job], "session/ingest": [broken] }],
  ["every file is refused", true, { [POST]: [{ ...refused, totalCalls: 0 }] }],
])("files are the user's again unless they were kept: %s", async (_, isKept, answers, change) => {
  serve(answers);
  expect(await saveToMemory(files, { ...options, ...change })).toBe(isKept);
});
