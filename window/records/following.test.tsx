import { QueryClient, QueryClientProvider } from "@tanstack/react-query";
import { act, cleanup, renderHook } from "@testing-library/react";
import { afterEach, expect, onTestFinished, test, vi } from "vitest";
import { initLocale, setServerInfo, useSourceStatus } from "#window/lib";
import { useSourceActivity } from "./index.ts";

afterEach(cleanup);

const pass = (ms: number) => act(() => vi.advanceTimersByTimeAsync(ms));

test("a record that waited for a model is followed once it is read, and asked about alone", async () => {
  initLocale("en");
  setServerInfo({ origin: "http://library", token: "t", home: "/" });
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers().unstubAllGlobals());
  const states: Record<string, string> = { old: "done", new: "waiting" };
  const asked: string[][] = [];
  vi.stubGlobal("fetch", async (url: string, { body }: { body: string }) => {
    const counts = {
      running: 0,
      waiting: 0,
      failed: 0,
      interrupted: 0,
      done: 0,
      [states["new"]!]: 1,
    };
    if (url.includes("/activity")) return Response.json({ counts, pending: [], revision: 1 });
    const { sourceIds } = JSON.parse(body) as { sourceIds: string[] };
    asked.push(sourceIds);
    const items = sourceIds.map((sourceId) => ({ sourceId, extractStatus: states[sourceId] }));
    return Response.json({ items, missing: [] });
  });
  const client = new QueryClient();
  const { result } = renderHook(
    () => {
      useSourceActivity();
      return useSourceStatus(["old", "new"]).data?.items.map(({ extractStatus }) => extractStatus);
    },
    {
      wrapper: ({ children }) => (
        <QueryClientProvider client={client}>{children}</QueryClientProvider>
      ),
    },
  );
  await pass(100);
  expect(result.current).toEqual(["done", "waiting"]);

  states["new"] = "running";
  await pass(4100);
  expect(result.current).toEqual(["done", "running"]);
  states["new"] = "done";
  await pass(60_000);
  expect(result.current).toEqual(["done", "done"]);
  expect(asked).toEqual([["old", "new"], ["old", "new"], ["new"]]);
});
