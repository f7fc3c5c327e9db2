import type { PendingSteer, RunState, SessionEvent } from "#harness";

const noRun = {
  runId: null,
  status: "idle",
  startedAt: null,
  endedAt: null,
  error: null,
  pendingApprovals: [],
  pendingSteers: [],
} satisfies Partial<RunState>;

export const initialRun: RunState = {
  ...noRun,
  queued: [],
  contextUsage: null,
  memoryStale: false,
  softOnlyAllowed: false,
  contextGeneration: 0,
};

/** The run state after one event: the same value when the event changes nothing in it. */
export function runAfter(run: RunState, event: SessionEvent): RunState {
  switch (event.type) {
    case "run/started":
      return { ...run, ...noRun, runId: event.runId, status: "running", startedAt: event.ts };
    case "run/completed":
      return event.runId === run.runId ? ended(run, "completed", event.ts) : run;
    case "run/failed":
      return event.runId === run.runId ? ended(run, "failed", event.ts, event.error) : run;
    case "run/interrupted":
      if (event.runId !== run.runId) return run;
      return event.reason === "retract"
        ? { ...run, ...noRun }
        : ended(run, "interrupted", event.ts);
    case "approval/asked":
      if (event.runId !== run.runId) return run;
      return { ...run, pendingApprovals: [...run.pendingApprovals, event.itemId] };
    case "approval/decided":
      if (!run.pendingApprovals.includes(event.itemId)) return run;
      return { ...run, pendingApprovals: run.pendingApprovals.filter((id) => id !== event.itemId) };
    case "ext/kestrilon/pending-steers":
      return { ...run, pendingSteers: event.data as PendingSteer[] };
    case "steer": {
      const delivered = run.pendingSteers.findIndex(({ text }) => text === event.text);
      if (delivered < 0) return run;
      return { ...run, pendingSteers: run.pendingSteers.toSpliced(delivered, 1) };
    }
    case "followup/queued": {
      const { followupId: id, text, attachments, front } = event;
      const added = { id, text, attachments };
      return { ...run, queued: front ? [added, ...run.queued] : [...run.queued, added] };
    }
    case "followup/edited":
      if (!run.queued.some(({ id }) => id === event.followupId)) return run;
      return {
        ...run,
        queued: run.queued.map((item) =>
          item.id === event.followupId ? { ...item, text: event.text } : item,
        ),
      };
    case "followup/removed":
    case "followup/consumed":
      if (!run.queued.some(({ id }) => id === event.followupId)) return run;
      return { ...run, queued: run.queued.filter(({ id }) => id !== event.followupId) };
    case "usage":
      return withContext(run, event.contextTokens, event.contextWindow);
    case "compaction/completed":
      return withContext(run, event.postTokens, null);
    case "memory/context-invalidated":
      return { ...run, memoryStale: true };
    case "context/boundary":
      return { ...run, memoryStale: false, contextGeneration: event.generation };
    case "memory/soft-only-allowed":
      return { ...run, softOnlyAllowed: event.allowed };
    default:
      return run;
  }
}

const ended = (
  run: RunState,
  status: RunState["status"],
  endedAt: number,
  error: string | null = null,
): RunState => ({ ...run, status, endedAt, error, pendingApprovals: [], pendingSteers: [] });

function withContext(run: RunState, used: number | null, window: number | null): RunState {
  if (used === null) return run;
  return { ...run, contextUsage: { used, window: window ?? run.contextUsage?.window ?? null } };
}
