/*
 * Tests the wording of run results, then plays one whole run through `useGraphLink` with fake
 * timers and a stubbed `fetch`. A small button component prints the hook's state as text, so each
 * step of the run, from question to outcome, can be compared as a string.
 */
import { QueryClientProvider } from "@tanstack/react-query";
import { act, cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, beforeAll, expect, test, vi } from "vitest";
import type { GraphLinkResult } from "#api";
import { loadLocale, queryClient, queryKeys, setServerInfo } from "#window/lib";
import { ConfirmHost } from "#window/ui";
import { useGraphLink } from "./graph-link.ts";
import { linkResultCopy } from "./link-texts.ts";

beforeAll(() => loadLocale("en"));
// Fake timers and the stubbed `fetch` are global and would otherwise leak into the next test.
afterEach(() => {
  cleanup();
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

/**
 * Three reused topics alone do not count as a change, so each row below states only what differs
 * from an idle result.
 */
const nothing: GraphLinkResult = {
  runId: "run",
  analyzed: 12,
  clusters: { created: 0, reused: 3, skipped: 0 },
  assigned: 0,
  unassigned: 0,
  linked: 0,
  retired: 0,
  edgeIds: [],
  error: null,
};

// The first two rows differ only in `skipped`: 3 of 3 topics skipped means there was nothing to
// organise, 0 of 3 means the model looked and found no links. An error keeps the summary and wraps
// it.
test.each<[Partial<GraphLinkResult>, string, string]>([
  [{ clusters: { created: 0, reused: 3, skipped: 3 } }, "Nothing to organize.", "info"],
  [{}, "No new links found.", "info"],
  [{ retired: 2 }, "Organized 12 nodes into 3 topics; no new links found.", "success"],
  [
    { linked: 2, retired: 1 },
    "Organized 12 nodes into 3 topics, added 2 links, removed 1 old AI link.",
    "success",
  ],
  [{ error: "No answer" }, "No new links found. Partly incomplete: No answer", "error"],
])("the result %j reads: %s", (result, text, tone) => {
  expect(linkResultCopy({ ...nothing, ...result })).toEqual({ text, tone });
});

/**
 * Empty parts are dropped, so a null percentage or a missing outcome leaves no gap in the text.
 */
function Run() {
  const { start, phase, percent, revealing, outcome } = useGraphLink();
  return (
    <button data-testid="run" onClick={() => void start()}>
      {[phase, percent, revealing && "revealing", outcome?.text].filter(Boolean).join(" | ")}
    </button>
  );
}

/**
 * `act` lets the updates caused by timers and promises render before the text is read.
 */
async function after(ms: number) {
  await act(() => vi.advanceTimersByTimeAsync(ms));
  return screen.getByTestId("run").textContent;
}

/**
 * The hook shows an outcome only while `currentId` equals the library recorded when the run
 * started.
 */
const openProfile = (currentId: string) =>
  queryClient.setQueryData(queryKeys.profiles(), { profiles: [], currentId });

test("a run asks first, never counts down, and its outcome stays with its library", async () => {
  vi.useFakeTimers();
  // One value per poll. The 35 must not show, because the store keeps the larger of the old and
  // new percentage.
  const percents = [40, 35, 60];
  // Held open so that the run lasts until the test has seen three polls.
  const result = Promise.withResolvers<Response>();
  vi.stubGlobal("fetch", async (url: string) => {
    if (url.endsWith("/preview"))
      return Response.json({
        analyzed: 12,
        stale: true,
        engineKind: "api",
        provider: "custom-attic12345",
        model: "m1",
      });
    if (url.endsWith("/rpc")) {
      // Its `id` equals the preview's `provider`, which is why the question says "Attic" and not
      // the raw id.
      const own = {
        id: "custom-attic12345",
        name: "Attic",
        baseUrl: "http://127.0.0.1:9",
        models: [],
      };
      const prefs = { defaultModel: null, defaultThinkingOptionId: null, endpoints: [own] };
      return Response.json({ result: { prefs } });
    }
    return url.endsWith("/status")
      ? Response.json({ running: true, progress: { percent: percents.shift() } })
      : result.promise;
  });
  setServerInfo({ origin: "http://127.0.0.1:9", token: "token", home: "/" });
  openProfile("mine");
  render(
    <QueryClientProvider client={queryClient}>
      <Run />
      <ConfirmHost />
    </QueryClientProvider>,
  );

  fireEvent.click(screen.getByTestId("run"));
  expect(await after(100)).toBe("confirm");
  screen.getByText(/^12 nodes will be sent to m1 via Attic/);
  fireEvent.click(screen.getByText("Start"));
  // The first poll goes out at once and the next ones 1500 ms apart, so these waits see 40, then
  // 35 held at 40, then 60.
  expect([await after(100), await after(1500), await after(1500)]).toEqual([
    "running | 40",
    "running | 40",
    "running | 60",
  ]);

  result.resolve(Response.json(nothing));
  expect(await after(100)).toBe("idle | revealing | No new links found.");
  // `revealing` ends 1500 ms after the refetch, while the outcome stays.
  expect(await after(1500)).toBe("idle | No new links found.");
  openProfile("other");
  expect(await after(100)).toBe("idle");
});
