/*
 * Checks what the views make of stored records: titles, the steps of the processing bar, the
 * failure shown in a list, and the pieces of a long turn. The titles need no store. The other
 * tests fill a store of their own, call one view function on it and compare the result with
 * literal texts, so a change of wording breaks them as surely as a change of state.
 */
import { expect, test } from "vitest";
import { displayTitle, persistChunks } from "#records";
import { newId, type SourceRecord } from "#store";
import { sampleRun, sampleSource } from "#test/samples/records";
import { openTestStore } from "#test/samples/store";
import { bodyPage, sourceDetail, sourceListItems } from "#views";

/**
 * Built from local parts, where month 9 is October, so the local date is 2026-10-12 in every time
 * zone, even where the ISO text names another day.
 */
const capturedAt = new Date(2026, 9, 12, 23, 59).toISOString();

test.each<[Partial<SourceRecord>, string]>([
  [{ userTitle: " My notes ", generatedTitle: "Notes" }, " My notes "],
  [{ userTitle: "  ", generatedTitle: "Notes" }, "Notes"],
  [{ originalFilename: "C:\\docs\\plan.v2.md" }, "plan.v2"],
  [{ originalFilename: "C# in depth.pdf" }, "C# in depth"],
  [{ originalFilename: "export.ZIP#c-1" }, "export"],
  [
    {
      originalFilename: "session:3606",
      mediaType: "conversation",
      pipelineStats: { session: { lastTs: 1 } },
    },
    "2026-10-12 对话",
  ],
  [{ originalFilename: ".md", mediaType: "conversation" }, "2026-10-12 对话"],
])("%o is called %s", (fields, title) => {
  expect(displayTitle(sampleSource({ capturedAt, ...fields }))).toBe(title);
});

/**
 * Stores one record with one run of two windows, the first published and the second failed, and
 * returns each step as "key status value". Fields in `run` replace those of the sample run.
 */
function stepsOf(source: Partial<SourceRecord>, run: Parameters<typeof sampleRun>[1] = {}) {
  const store = openTestStore();
  const record = sampleSource(source);
  store.sources.insert(record);
  // This sample is not stored; it only supplies an id that the stored run and its windows can
  // share.
  const { runId } = sampleRun(record.sourceId);
  store.runs.insertRun(sampleRun(record.sourceId, { runId, ...run }));
  for (const [idx, status] of (["published", "failed"] as const).entries()) {
    const rest = { chunkIds: [], staged: null, error: null, publishedAt: null };
    store.runs.upsertWindow({ runId, idx, status, ...rest });
  }
  const { steps } = sourceDetail(store, record, 0);
  return steps.map(({ key, value, status }) => `${key} ${status} ${value}`);
}

test("the processing bar marks the first step that was not done", () => {
  expect(stepsOf({ mediaType: "audio" }, { status: "interrupted" })).toEqual([
    "transcribe failed 没转写完",
    "chunk pending —",
    "extract pending —",
    "dictionary pending —",
    "finish pending —",
  ]);
  // A duration and a chunk count are enough to mark the first two steps as done, so the failure
  // moves on to extraction. One of the two windows failed, hence 1/2.
  expect(
    stepsOf({ mediaType: "audio", durationSec: 90, chunkCount: 3 }, { status: "failed" }),
  ).toEqual([
    "transcribe done 2 分钟",
    "chunk done 3 段",
    "extract failed 整理失败 1/2 部分",
    "dictionary pending —",
    "finish pending —",
  ]);
  // The sample's own media type brings no transcribe step, so the bar starts with the chunks.
  expect(stepsOf({ chunkCount: 1 }, { status: "done" })).toEqual([
    "chunk done 1 段",
    "extract skipped 0 知识 0 认知",
    "dictionary done 本记录无待澄清词条",
    "finish done 已入记忆",
  ]);
});

test("a failed record tells the last error that anybody noted", () => {
  const store = openTestStore();
  const stats = { lastError: "No answer", failKind: "quality" };
  const source = sampleSource({ pipelineStats: stats });
  store.sources.insert(source);
  const failure = () => {
    const [item] = sourceListItems(store, [source]);
    return [item!.extractStatus, item!.lastError, item!.failKind];
  };
  // Without a run the error text comes from the record's stats, but their kind of failure is held
  // back.
  expect(failure()).toEqual(["interrupted", "No answer", null]);
  const run = sampleRun(source.sourceId, { status: "failed", failKind: "timeout" });
  store.runs.insertRun(run);
  // With a failed run the stats supply both values: "quality" is told, not the run's "timeout".
  expect(failure()).toEqual(["failed", "No answer", "quality"]);
  // Once the run has an error text, text and kind both come from the run, so the two still belong
  // together.
  store.runs.updateRun(run.runId, { error: "Too large", failKind: "vision_unsupported" });
  expect(failure()).toEqual(["failed", "Too large", "vision_unsupported"]);
});

test("each piece of a long turn tells that it goes on, also in a record from before that was stored", () => {
  const store = openTestStore();
  const source = sampleSource({ docFormat: "conversation_md" });
  const older = sampleSource({ docFormat: "conversation_md" });
  for (const record of [source, older]) store.sources.insert(record);
  const long = Array.from({ length: 400 }, (_, step) => `Step ${step}: 我们走吧`).join("\n");
  persistChunks(store, source.sourceId, "u", `会话「x」\n\n我: ${long}\n\nClaude: ok\n\n我: ok`);
  store.chunks.insertMany(
    store.chunks.listBySource(source.sourceId).map(({ anchor, ...chunk }) => {
      // Dropping `continuation` puts the copy in the state of a record stored before that field
      // existed. The view then has to recognize the pieces without it.
      const { continuation: _, ...before } = anchor;
      return { ...chunk, chunkId: newId("chunk"), sourceId: older.sourceId, anchor: before };
    }),
  );
  for (const { sourceId } of [source, older]) {
    const pieces = bodyPage(store, store.sources.get(sourceId)!, { limit: 50 });
    const turns = pieces.filter(({ continuesTurn }) => !continuesTurn);
    // Four pieces start something new: the heading and three turns. More than two others must
    // follow on, which proves that the long turn was really cut.
    expect(pieces.length).toBeGreaterThan(turns.length + 2);
    expect(turns.map(({ content }) => content.slice(0, 4))).toEqual([
      "会话「x",
      "我: S",
      "Clau",
      "我: o",
    ]);
  }
});
