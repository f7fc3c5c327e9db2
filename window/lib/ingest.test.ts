import { QueryClient } from "@tanstack/react-query";
import { renderHook } from "@testing-library/react";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import {
  classifyUpload,
  ensureIngestTracked,
  initLocale,
  isWaitingNetwork,
  progressPercent,
  queryKeys,
  setServerInfo,
  trackIngestJob,
  uploadFiles,
  useIngestProgress,
  useIngestProgressOf,
} from "#window/lib";

beforeEach(() => {
  vi.useFakeTimers();
  setServerInfo({ origin: "http://localhost", token: "", home: "" });
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

/** Each job answers its states one after another; one that has none left is unknown. */
function serveJobs(jobs: Record<string, string[]>) {
  const ask = vi.fn<(url: string) => Promise<Response>>((url) => {
    const statusText = jobs[url.split("/").at(-1)!]!.shift();
    const progress = { stage: statusText === "done" ? "done" : "extracting", statusText };
    return Promise.resolve(
      statusText ? Response.json(progress) : Response.json({}, { status: 404 }),
    );
  });
  vi.stubGlobal("fetch", ask);
  return ask;
}

test("the latest job's line is shown until it ends, then the older one's", async () => {
  serveJobs({ a: ["a1", "a2", "a3", "a4"], b: ["b1", "b2", "done"] });
  const client = new QueryClient();
  const kept = [
    queryKeys.sources({}),
    queryKeys.sourceStatus(["s"]),
    queryKeys.sourceActivity(),
    queryKeys.sourceDetail("s"),
    queryKeys.graph(),
    queryKeys.timelineRoot(),
    queryKeys.dictionaryPending(),
    queryKeys.sourceBody("s"),
  ];
  for (const key of kept) client.setQueryData(key, {});
  const latest = renderHook(useIngestProgress).result;
  const first = renderHook(() => useIngestProgressOf("a")).result;

  const shown: unknown[] = [];
  const jobs = [trackIngestJob(client, "a"), trackIngestJob(client, "b")];
  for (let second = 0; second < 5; second++) {
    await vi.advanceTimersByTimeAsync(second && 1000);
    shown.push([latest.current, first.current]);
  }
  await Promise.all(jobs);
  expect(shown).toEqual([
    ["b1", "a1"],
    ["b2", "a2"],
    ["a3", "a3"],
    ["a4", "a4"],
    [null, null],
  ]);
  const stale = kept.filter((key) => client.getQueryState(key)?.isInvalidated);
  expect(stale).toEqual(kept.slice(0, -1));
});

test("a job is followed once", async () => {
  const ask = serveJobs({ once: ["done"] });
  const client = new QueryClient();
  ensureIngestTracked(client, "once");
  await vi.runAllTimersAsync();
  ensureIngestTracked(client, "once");
  expect(ask).toHaveBeenCalledOnce();
});

function verdict(name: string): string {
  const result = classifyUpload(name);
  return result.ok ? result.group : result.reason;
}

test("files are judged by their extension", () => {
  const names = ["Notes.MD", "clip.opus", "scan.HEIC", "archive.rar", "README", "odd."];
  expect(names.map(verdict)).toEqual([
    "text",
    "暂不支持视频,先导出音频(mp3 / m4a)再传",
    "暂不支持 HEIC,先转成 JPG",
    "暂不支持 .rar 文件",
    "暂不支持 .readme 文件",
    "暂不支持这种文件",
  ]);
  initLocale("en");
  expect(verdict("odd.")).toBe("This file type isn’t supported yet");
  initLocale("zh");
});

test("a record under way never reads 100 %", () => {
  const done = [3, 4, 1, 0].map((done, at) => progressPercent({ done, total: [4, 4, 3, 1][at]! }));
  expect(done).toEqual([75, 99, 33, null]);
  expect(isWaitingNetwork({ extractStatus: "running", connection: "waiting_network" })).toBe(true);
  expect(isWaitingNetwork({ extractStatus: "queued", connection: "waiting_network" })).toBe(false);
});

test("many uploads at a time leave connections for everything else", async () => {
  const answers: ((answer: Response) => void)[] = [];
  const send = vi.fn<() => Promise<Response>>(() => new Promise((answer) => answers.push(answer)));
  vi.stubGlobal("fetch", send);
  const uploads = Array.from({ length: 6 }, () => uploadFiles([]));
  for (let sent = 2; sent <= 6; sent++) {
    await vi.waitFor(() => expect(send).toHaveBeenCalledTimes(sent));
    answers.shift()!(Response.json({}));
  }
  answers.shift()!(Response.json({}));
  await Promise.all(uploads);
});
