/*
 * Checks the batch runner, the scan hook and the listing rules against a stubbed `fetch`, so no
 * server is needed. The stubs decide when a request fails or a scan ends, which lets a test place
 * a stop, an erase or a mark at an exact moment. The tests share one query client, which is
 * therefore emptied after each of them.
 */
import { QueryClientProvider } from "@tanstack/react-query";
import { act, cleanup, renderHook, waitFor } from "@testing-library/react";
import type { ReactNode } from "react";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { CliImportItem, CliProject, CliScanProgress } from "#api";
import { initLocale, queryClient, resetLibraryQueries, setServerInfo } from "#window/lib";
import { runCliImport, stopImportsForErase } from "./cli-import.ts";
import { preferredKind, visibleSessions } from "./scan-rules.ts";
import { useCliScan } from "./use-cli-scan.ts";

beforeEach(() => {
  initLocale("en");
  setServerInfo({ origin: "http://library", token: "t", home: "/" });
});
// Unmounting comes first, so that no mounted hook is still polling when the cache is emptied and
// the real `fetch` returns.
afterEach(() => {
  cleanup();
  queryClient.clear();
  vi.unstubAllGlobals();
});

/**
 * Paths run from "/0" to "/44", which makes batches of 20, 20 and 5.
 */
const items = Array.from({ length: 45 }, (_, at): CliImportItem => ({
  kind: "codex",
  path: `/${at}`,
}));

// Each row gives the mishap, the `done` values reported, the expected tally and the number of
// marks. A failed batch is rejected and the run goes on, so 20 + 5 = 25 are imported. An erase or
// a change of profile still counts the batch under way but sends no third one, hence 40. A stop
// leaves the interrupted batch out, hence 20.
test.each([
  ["goes well", "", [20, 40, 45], { imported: 45, rejected: 0, done: 45 }, 45],
  ["fails", "fail", [20, 40, 45], { imported: 25, rejected: 20, done: 45 }, 25],
  ["meets an erase", "erase", [20, 40], { imported: 40, done: 40 }, 40],
  ["meets a change of profile", "switch", [20, 40], { imported: 40, done: 40 }, 40],
  ["is stopped", "stop", [20], { imported: 20, rejected: 0, done: 20 }, 20],
])("45 sessions, of which the second batch %s", async (_, mishap, steps, counts, marked) => {
  const stop = new AbortController();
  let isOpen = true;
  vi.stubGlobal("fetch", async (_: string, { body }: { body: string }) => {
    const batch = (JSON.parse(body) as { items: CliImportItem[] }).items;
    // The second batch starts at item 20, which holds only as long as batches are 20 long.
    const isSecond = batch[0]!.path === "/20";
    if (isSecond && mishap === "stop") stop.abort();
    if (isSecond && mishap === "erase") stopImportsForErase();
    if (isSecond && mishap === "switch") isOpen = false;
    // A stop and a failure throw the same error, so the runner can tell them apart only by the
    // aborted signal.
    if (isSecond && ["stop", "fail"].includes(mishap)) throw new TypeError("Failed to fetch");
    const accepted = batch.map(({ path }) => ({ filename: path, sourceId: `record${path}` }));
    return Response.json({ accepted, duplicates: [], rejected: [] });
  });
  const told: number[] = [];
  const tally = await runCliImport(
    items,
    ({ done }) => told.push(done),
    stop.signal,
    async () => isOpen,
  );
  // `toMatchObject` compares only the fields a row names, which is why two rows can leave out
  // `rejected`, but the list of steps must match in full.
  expect([told, tally, tally.marks.size]).toMatchObject([steps, counts, marked]);
});

const session = (
  path: string,
  lastAt: string | null = null,
  importedSourceId: string | null = null,
) => ({ path, lastAt, importedSourceId });
/**
 * Holds just the fields that the hook and the rules read, hence the cast. Only Codex has a session
 * here.
 */
const scanOf = (scanId: string, stage: string) =>
  ({
    scanId,
    stage,
    claudeCode: { projects: [] },
    codex: { projects: [{ sessions: [session("/a")] }] },
  }) as unknown as CliScanProgress;

const wrapper = ({ children }: { children: ReactNode }) => (
  <QueryClientProvider client={queryClient}>{children}</QueryClientProvider>
);

// Goes through three scans: s1 is marked while it runs, s2 begins after that mark, and s3 begins
// after the library's queries were reset.
test("an import marks the scans that began before it, and only in its own library", async () => {
  let scans = 0;
  let mayEnd = Promise.withResolvers<void>();
  vi.stubGlobal("fetch", async (url: string) => {
    // Starting a scan answers at once with a new id, while its progress waits for `mayEnd`, so the
    // test decides when each scan is done.
    if (url.endsWith("/scan")) return Response.json(scanOf(`s${++scans}`, "scanning"));
    await mayEnd.promise;
    return Response.json(scanOf(url.split("/").at(-1)!, "done"));
  });
  let page = renderHook(useCliScan, { wrapper });
  const shows = (scanId: string, mark: string | null, flags: object) =>
    waitFor(() => {
      const codex = { projects: [{ sessions: [{ importedSourceId: mark }] }] };
      expect(page.result.current).toMatchObject({ data: { scanId, codex }, ...flags });
    });
  const marks = new Map([["/a", "record"]]);

  await shows("s1", null, { scanning: true });
  act(() => page.result.current.markImported(marks));
  mayEnd.resolve();
  await shows("s1", "record", { scanning: false });

  // Opened again: the last result at once, then the library's own word.
  page.unmount();
  // A resolved promise stays resolved, so a new one is needed before mounting again, or s2 would
  // end at once.
  mayEnd = Promise.withResolvers();
  page = renderHook(useCliScan, { wrapper });
  expect(page.result.current).toMatchObject({ data: { scanId: "s1" }, refreshing: true });
  mayEnd.resolve();
  await shows("s2", null, { refreshing: false });

  // This function is bound to the memory from before the reset. Called again after it, it writes
  // to that old store, and s3 must stay unmarked.
  const { markImported: markLate } = page.result.current;
  act(() => markLate(marks));
  mayEnd = Promise.withResolvers();
  act(() => void resetLibraryQueries());
  await shows("s3", null, { scanning: true });
  act(() => markLate(marks));
  await shows("s3", null, { scanning: true });
});

// Seen from April 1, March 2 is exactly 30 days back and still within the range, while March 1 is
// 31 days back and out. A session without a time fails the 30-day test and shows only under "all".
// The imported one goes last although it is the newest.
test("sessions are listed by range, the new ones first, of the agent that has some", () => {
  const sessions = [
    session("done", "2026-03-30", "r"),
    session("new", "2026-03-02"),
    session("old", "2026-03-01"),
    session("timeless"),
  ];
  const listed = (range: "30d" | "all") =>
    visibleSessions({ sessions } as CliProject, range, Date.parse("2026-04-01")).map(
      ({ path }) => path,
    );
  expect(listed("30d")).toEqual(["new", "done"]);
  expect(listed("all")).toEqual(["new", "old", "timeless", "done"]);
  // Claude Code has no sessions in this scan, so it gives way to Codex unless the user chose it.
  const kinds = [false, true].map((isChosen) =>
    preferredKind(scanOf("s", "done"), "claude-code", isChosen),
  );
  expect(kinds).toEqual(["codex", "claude-code"]);
});
