import { afterEach, expect, test, vi } from "vitest";
import { dictionaryReview } from "#dictionary";
import { setEngineResolver } from "#engine";
import { enqueueRun, startJob } from "#intake";
import { sampleSource } from "../samples/records.ts";
import { openTestStore } from "../samples/store.ts";
import { jobEnd } from "../job-end.ts";
import { scriptedEngine, useEngine } from "../scripted-engine.ts";

afterEach(() => {
  setEngineResolver(null);
  vi.restoreAllMocks();
});

test("two spellings of a word in two records become one question to the user", async () => {
  vi.spyOn(console, "info").mockReturnValue();
  const store = openTestStore();
  const status: string[] = [];
  const keep = { term: "小风筝", action: "keep", referentKind: "project" };
  useEngine(
    scriptedEngine((text) => {
      if (text.startsWith("【本批候选】")) {
        status.push(job.statusText);
        return { decisions: [keep, { ...keep, term: "XFZ", action: "merge", into: "小风筝" }] };
      }
      const term = text.includes("XFZ") ? "XFZ" : "小风筝";
      const draft = { term, entryType: "term", referentKind: "project", exampleSpan: text };
      return { skill: "knowledge-extract", summary: text, dictionary: [draft] };
    }),
  );
  const entries = [];
  for (const content of ["小风筝下周上线。", "XFZ 推迟了。"]) {
    const source = sampleSource({ docFormat: "plain_text", originalFilename: content });
    store.sources.insert(source);
    const { sourceId } = source;
    const { runId } = await enqueueRun(store, { sourceId, kind: "full" });
    entries.push({ sourceId, runId, title: content, content });
  }
  const job = startJob(store, "local", entries, 0, 0);
  await jobEnd(job);

  expect(status).toEqual(["已整理 2/2,正在归并词典候选与标签…"]);
  const asked: string[] = [];
  dictionaryReview(store, {}, ([entry]) => {
    asked.push([entry!.term, ...entry!.aliases].join("="));
    return { candidates: [] } as never;
  });
  expect(asked).toEqual(["小风筝=XFZ"]);
});
