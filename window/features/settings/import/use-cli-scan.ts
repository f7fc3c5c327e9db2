import { skipToken, useQuery } from "@tanstack/react-query";
import { useEffect, useId, useMemo } from "react";
import { routes, type CliScanProgress } from "#api";
import { api, queryKeys, Store, useStore } from "#window/lib";
import { withMarks, type ImportMarks } from "./scan-rules.ts";

const POLL_MS = 400;

/** What the window knows of one library's scans. Scans and imports are ordered by `performance.now()`. */
interface ScanMemory {
  /** The last complete result. */
  latest?: { scan: CliScanProgress; begunAt: number };
  imports: readonly { marks: ImportMarks; endedAt: number }[];
}

const newMemory = () => new Store<ScanMemory>({ imports: [] });
/** Stands in for the moment before the cache has answered. */
const NO_MEMORY = newMemory();

/** It lies in the query cache, so that a change of profile or an erase drops it with all else of the library. */
function useScanMemory(): Store<ScanMemory> {
  const kept = { staleTime: Infinity, gcTime: Infinity };
  return (
    useQuery({ queryKey: queryKeys.cliScan("latest"), queryFn: newMemory, ...kept }).data ??
    NO_MEMORY
  );
}

/** Begins a scan for the component that asks, and follows it to its end. */
function useRunningScan() {
  const forThisUse = { staleTime: Infinity, gcTime: 0 };
  const start = useQuery({
    queryKey: queryKeys.cliScan(`start:${useId()}`),
    queryFn: async () => ({
      begunAt: performance.now(),
      scan: await api(routes.cliSessions.scan, { body: {} }),
    }),
    retry: 4,
    retryDelay: (failures) => Math.min(3000, 400 * 2 ** failures),
    ...forThisUse,
  });
  const scanId = start.data?.scan.scanId;
  const poll = useQuery({
    queryKey: queryKeys.cliScan(scanId ?? ""),
    queryFn: scanId
      ? ({ signal }) => api(routes.cliSessions.scanProgress, { params: { scanId }, signal })
      : skipToken,
    refetchInterval: ({ state }) => state.data?.stage !== "done" && POLL_MS,
    ...forThisUse,
  });
  return {
    progress: poll.data ?? start.data?.scan,
    begunAt: start.data?.begunAt ?? 0,
    error: poll.error ?? start.error,
  };
}

/** The sessions of the coding agents on this computer. The last result is shown while a new scan runs. */
export function useCliScan() {
  const memory = useScanMemory();
  const { latest, imports } = useStore(memory);
  const { progress, begunAt, error } = useRunningScan();
  const isRunning = progress?.stage !== "done";
  useEffect(() => {
    if (progress && !isRunning && memory !== NO_MEMORY)
      memory.set({ ...memory.get(), latest: { scan: progress, begunAt } });
  }, [memory, progress, isRunning, begunAt]);

  const { scan, begunAt: since } = latest ?? { scan: progress, begunAt };
  const data = useMemo(() => {
    // A scan that began after an import has asked the library itself, which may have lost the record since.
    const marks = imports.flatMap(({ marks, endedAt }) => (endedAt >= since ? [...marks] : []));
    return scan && withMarks(scan, new Map(marks));
  }, [scan, since, imports]);

  function markImported(marks: ImportMarks): void {
    const now = memory.get();
    memory.set({ ...now, imports: [...now.imports, { marks, endedAt: performance.now() }] });
  }
  return {
    data,
    progress,
    /** The first scan: the list is still growing. */
    scanning: !latest && isRunning,
    refreshing: latest !== undefined && isRunning && !error,
    error: latest ? null : error,
    markImported,
  };
}
