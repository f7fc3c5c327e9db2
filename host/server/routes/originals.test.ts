/*
 * Checks how the files behind records are sent, followed on disk and previewed. Records are put
 * straight into the store along with a saved blob, so no ingest job takes part, and the answers
 * are fetched from a served library. Moving a blob away and back shows how a record's
 * `originStatus` follows the file.
 */
import { renameSync } from "node:fs";
import { afterEach, beforeEach, expect, test } from "vitest";
import { sourceRoutes } from "#api";
import { blobPath, saveBlob } from "#records";
import { getStoreProvider, type SourceRecord } from "#store";
import { sampleSource } from "#test/samples/records";
import { serveLibrary } from "#test/served-library";

let library: Awaited<ReturnType<typeof serveLibrary>>;

beforeEach(async () => {
  library = await serveLibrary();
});
afterEach(() => library[Symbol.asyncDispose]());

/**
 * `fields` are spread last and may replace the blob's own address, which lets two records share
 * one file.
 */
function addRecord(text: string, originalFilename: string, fields: Partial<SourceRecord> = {}) {
  const { uri } = saveBlob(Buffer.from(text), originalFilename);
  const source = sampleSource({ uri, originalFilename, ...fields });
  getStoreProvider().open("local").sources.insert(source);
  return source;
}

/** As an image or a frame of the window loads it. */
const load = ({ sourceId }: SourceRecord, query = "") =>
  library.fetch(`/api/sources/${sourceId}/original?token=${library.server.token}&${query}`);

test("an uploaded page is opened without its scripts and without telling its address", async () => {
  const page = addRecord("<script>steal(location)</script>", "茶 'n (1).html", {
    mime: "text/html",
  });
  // The bytes arrive unchanged. What keeps the page's scripts from running is the sandbox policy
  // in the headers.
  const shown = await load(page, "disposition=inline");
  expect(await shown.text()).toBe("<script>steal(location)</script>");
  expect(Object.fromEntries(shown.headers)).toMatchObject({
    "content-type": "text/html",
    "content-disposition": "inline; filename*=UTF-8''%E8%8C%B6%20'n%20(1).html",
    "content-security-policy": "sandbox",
    "x-content-type-options": "nosniff",
    "referrer-policy": "no-referrer",
    "cache-control": "no-store",
  });
  // Unless it is asked for inline, a file's own type is not told.
  expect((await load(page)).headers.get("content-type")).toBe("application/octet-stream");

  const pdf = addRecord("%PDF", "a.pdf", { mime: "application/pdf" });
  const viewed = await load(pdf, "disposition=inline");
  expect(viewed.headers.get("content-security-policy")).toBe("sandbox");
});

// The file holds the ten digits, at positions 0 to 9. An end beyond the file is cut to 9, "-3"
// means the last three bytes, and a start at 10 can't be met. Several ranges at once are not
// supported, so the whole file is sent with 200.
test.each([
  ["bytes=2-4", 206, "bytes 2-4/10", "234"],
  ["bytes=8-", 206, "bytes 8-9/10", "89"],
  ["bytes=8-99", 206, "bytes 8-9/10", "89"],
  ["bytes=-3", 206, "bytes 7-9/10", "789"],
  ["bytes=10-", 416, "bytes */10", ""],
  ["bytes=0-1,4-5", 200, null, "0123456789"],
])("the range %s of an original answers %i", async (range, ...expected) => {
  const path = `/api/sources/${addRecord("0123456789", "a.txt").sourceId}/original`;
  const answer = await library.fetch(`${path}?token=${library.server.token}`, {
    headers: { range },
  });
  expect([answer.status, answer.headers.get("content-range"), await answer.text()]).toEqual(
    expected,
  );
});

test("an original that is gone is noted as missing, and as found when it is back", async () => {
  const { sources } = getStoreProvider().open("local");
  const record = addRecord("tea", "tea.txt");
  const path = blobPath(record.uri!);
  const refusal = async () => {
    const answer = await load(record);
    return [answer.status, ((await answer.json()) as { code: string }).code];
  };
  renameSync(path, `${path}.away`);
  // The first request discovers the loss and notes it. The next one finds it noted already, and so
  // gets the other code.
  expect(await refusal()).toEqual([409, "original_missing"]);
  expect(sources.get(record.sourceId)?.originStatus).toBe("pending_reconnect");
  expect(await refusal()).toEqual([409, "original_unavailable"]);

  // Nothing announces the file's return. The next request looks for it, sends it and sets the
  // status back.
  renameSync(`${path}.away`, path);
  expect(await (await load(record)).text()).toBe("tea");
  expect(sources.get(record.sourceId)?.originStatus).toBe("intact");

  // The file is in place here, yet a corrupted original isn't looked for, so its status must stay
  // as it is.
  sources.update(record.sourceId, { originStatus: "corrupted" });
  expect(await refusal()).toEqual([409, "original_unavailable"]);
  expect(sources.get(record.sourceId)?.originStatus).toBe("corrupted");
});

test("a table is previewed as rows, a conversation out of an export with its neighbours", async () => {
  const preview = async ({ sourceId }: SourceRecord) =>
    (await library.ask(sourceRoutes.preview, { params: { sourceId } })).body;
  const rows = [
    ["tea", "price"],
    ["green", "3"],
  ];
  const csv = rows.map((row) => row.join(",")).join("\n");
  const table = { kind: "sheets", sheets: [{ name: "C# prices", rows }] };
  // The sheet is named after the file, without its extension.
  expect(await preview(addRecord(csv, "C# prices.csv"))).toEqual(table);
  addRecord(csv, "copy.csv");

  const form = new FormData();
  // A text field is passed over, and the name of the field that holds the file doesn't matter.
  form.append("note", "not a file");
  form.append("any", new File([csv], "C# prices.csv"));
  expect((await library.ask(sourceRoutes.previewUpload, { body: form })).body).toEqual(table);
  expect(await library.ask(sourceRoutes.previewUpload, { body: new FormData() })).toMatchObject({
    status: 400,
  });

  const chat = addRecord("{}", "export.zip#1", { capturedAt: "2026-03-02T08:00:00.000Z" });
  // Both records point to one file and carry an entry's mark in their names, which makes them
  // neighbours. The first has no title of its own and falls back to "export".
  addRecord("{}", "export.zip#2", { uri: chat.uri, generatedTitle: "Tea" });
  expect(await preview(chat)).toMatchObject({
    kind: "segments",
    segments: [{ title: "Tea" }, { title: "export", sourceId: chat.sourceId }],
  });
});
