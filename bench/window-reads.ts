// What the window's lists and the export cost in a library with very many chunks.
// Run: npm run bench -- window-reads [chunks] [data folder, filled when it is empty]
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import {
  createSource,
  persistLongText,
  saveBlob,
  transcriptDoc,
  transcriptionState,
} from "#records";
import { startLocalServer } from "#server";
import { getStoreProvider, type SqliteStoreImpl } from "#store";
import { sampleRun } from "#test/samples/records";
import { generateLibrary } from "./helpers/generate-library.ts";
import { SeededRandom } from "./helpers/random.ts";
import { longestHold } from "./helpers/watched.ts";
import { Words } from "./helpers/words.ts";

/** Of a recorded conversation that lasts four hours. */
const TURNS = 3000;

const chunkCount = Number(process.argv[2] ?? 100_000);
/**
 * Only a folder made here is deleted at the end; one that was given stays for the next run.
 */
const given = process.argv[3];
const dataDir = given ?? mkdtempSync(join(tmpdir(), "bench-window-"));
/**
 * The server runs in this process, so the holds and the memory measured below include its work.
 */
const server = await startLocalServer({ dataDir });
const { origin, token } = server;
const store = getStoreProvider().open("local");
// A folder that already has records is used as it is, and the number of chunks then has no effect.
if (store.sources.count() === 0) {
  generateLibrary(store, chunkCount);
  // One transaction covers the runs and words of all records, which spares a commit for each row.
  store.transaction(() => addRunsAndWords(store));
}
const words = new Words(new SeededRandom(1));
// A folder that is used again begins with the conversations of earlier runs.
const sourceIds = store.sources
  .list({ limit: 200 })
  .filter(({ mediaType }) => mediaType !== "audio")
  .slice(0, 20)
  .map(({ sourceId }) => sourceId);

/** Every record was read once, and asks about three words; as many are answered. */
function addRunsAndWords({ sources, runs, dictionary }: SqliteStoreImpl): void {
  for (const [index, { sourceId }] of sources.list({ limit: 100_000 }).entries()) {
    // The indexes 0, 20, 40 and so on fail, which is one record in twenty.
    runs.insertRun(sampleRun(sourceId, { status: index % 20 === 0 ? "failed" : "done" }));
    // Each record gets three pending rows and one confirmed row: 1,000 records bring 3,000 open
    // words and 1,000 answered ones. The random part of the term keeps the rows from being taken
    // for the same word.
    for (const status of ["pending", "pending", "pending", "confirmed"] as const) {
      const at = new Date().toISOString();
      dictionary.upsert({
        candidates: [{ label: "A word", nodeId: null, reason: "Alike", sourceIds: [sourceId] }],
        term: `word ${crypto.randomUUID().slice(0, 8)}`,
        scopeDomain: "",
        targetNodeId: null,
        entryType: "term",
        exampleSpan: "An example of the word.",
        confirmedFrom: sourceId,
        status,
        createdAt: at,
        updatedAt: at,
      });
    }
  }
}

async function ask(path: string, body?: object): Promise<Response> {
  const headers = { authorization: `Bearer ${token}` };
  // Without a body `init` is undefined, and spreading that adds nothing, so `fetch` sends a GET.
  const init = body && { method: "POST", body: JSON.stringify(body) };
  const answer = await fetch(origin + path, { ...init, headers });
  // A refusal must stop the bench, or its quick answer would be counted as a good time.
  if (!answer.ok) throw new Error(`${path} answered ${answer.status}`);
  return answer;
}

async function print(name: string, path: string, body?: object): Promise<void> {
  const times: number[] = [];
  // The hold is the longest over all seven runs, while the time printed is their median.
  const hold = await longestHold(async () => {
    for (let run = 0; run < 7; run++) {
      const start = performance.now();
      // Reading the text to its end puts the transfer of the whole body into the time, not just
      // the headers.
      await (await ask(path, body)).text();
      times.push(performance.now() - start);
    }
  });
  // Index 3 is the middle of seven sorted times: 90, 12, 11, 14, 13, 12 and 15 ms give 13, so a
  // slow first run doesn't count.
  const median = times.toSorted((a, b) => a - b)[3]!;
  console.log(`${name.padEnd(40)} ${median.toFixed(1).padStart(8)} ms, ${hold}`);
}

/**
 * This is the resident memory of the whole process in MiB, with the server and this script
 * together.
 */
const megabytes = () => Math.round(process.memoryUsage.rss() / 2 ** 20);

async function printExport(name: string): Promise<void> {
  const before = megabytes();
  let most = before;
  let bytes = 0;
  const start = performance.now();
  const hold = await longestHold(async () => {
    const answer = await ask("/api/export?scopes=memory,knowledge,cognition,source");
    // The pieces are counted and dropped, so the script itself doesn't gather the export in
    // memory. The peak is sampled once for each piece, and a shorter one between two pieces
    // doesn't show.
    for await (const piece of answer.body!) {
      bytes += piece.length;
      most = Math.max(most, megabytes());
    }
  });
  const seconds = ((performance.now() - start) / 1000).toFixed(1);
  console.log(
    `${name}, ${Math.round(bytes / 2 ** 20)} MB: ${seconds} s, memory ${before} -> ${most} MB, ${hold}`,
  );
}

/** A recording in which two people take turns, with its transcript beside it. */
async function addConversation(): Promise<string> {
  const sentences = Array.from({ length: TURNS }, (_, n) => {
    // A turn begins every 5 seconds and lasts 4, and the speakers "0" and "1" alternate. The last
    // turn, n = 2999, begins at 14,995,000 ms, a little over four hours in.
    return { beginMs: n * 5000, endMs: n * 5000 + 4000, text: words.text(20), speaker: `${n % 2}` };
  });
  const transcript = {
    text: sentences.map(({ text }) => text).join(""),
    sentences,
    provider: "bench",
  };
  // The blob is a few bytes of text and no real sound. The finished transcript is stored under its
  // `uri`, so nothing has to be recognised.
  const { uri } = saveBlob(Buffer.from("a recording"), "call.wav");
  await transcriptionState(uri).complete(transcript);
  const { text, docFormat } = transcriptDoc(transcript, "A long call");
  const sourceId = createSource(store, { kind: "audio", filename: "call.wav", uri, docFormat });
  // The text of the transcript is stored as the body of the record, which `printConversation` then
  // reads page by page.
  await persistLongText(store, sourceId, "bench", text);
  return sourceId;
}

async function printConversation(sourceId: string): Promise<void> {
  let pages = 0;
  const start = performance.now();
  const hold = await longestHold(async () => {
    await (await ask(`/api/sources/${sourceId}`)).text();
    // Each answer names the cursor of the next page, and null ends the loop. `pages` grows after
    // each answer, so the last page is counted too.
    for (let after: string | null = "-1"; after !== null; pages++) {
      const answer = await ask(`/api/sources/${sourceId}/body?limit=200&after=${after}`);
      after = ((await answer.json()) as { nextCursor: string | null }).nextCursor;
    }
  });
  const time = (performance.now() - start).toFixed(0);
  console.log(`a conversation of ${TURNS} turns, in ${pages} pages: ${time} ms, ${hold}`);
}

try {
  // The first of the chosen records serves for every request about a single record.
  const [sourceId] = sourceIds;
  console.log(
    `${store.sources.count()} records, ${store.dictionary.pendingRows().length} open words; no hold should pass 50 ms`,
  );
  // The first request loads the client, which shares the event loop here.
  await ask("/api/health");
  await print("first page of records", "/api/sources");
  await print("records with a rare word", `/api/sources?q=${words.english("rare")}`);
  await print("records with a common name", `/api/sources?q=${words.people[0]}`);
  await print("activity", "/api/sources/activity");
  await print("a record's page", `/api/sources/${sourceId}`);
  await print("progress of one record", "/api/sources/status", { sourceIds: [sourceId] });
  await print("progress of 20 records", "/api/sources/status", { sourceIds });
  await print("open words", "/api/dictionary/pending?limit=100");
  await print("answered words", "/api/dictionary/confirmed?limit=500");
  await print("counts of the settings", "/api/export/counts");
  await printExport("the first export");
  // The second export starts from the memory that the first one left, so the two lines together
  // show whether it keeps growing.
  await printExport("the second");
  // The conversation is added last, so that it isn't in the lists and exports measured above.
  await printConversation(await addConversation());
} finally {
  // The server is closed before its folder is deleted, and both happen even when a request has
  // failed.
  await server.close();
  if (!given) rmSync(dataDir, { recursive: true });
}
