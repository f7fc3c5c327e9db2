import { routes, type GraphEdge, type GraphLinkPreview, type GraphLinkResult } from "#api";
import {
  api,
  openLibraryId,
  queryClient,
  queryKeys,
  readModelPrefs,
  Store,
  useProfiles,
  useStore,
} from "#window/lib";
import { confirm, toast } from "#window/ui";
import type { Highlight } from "../engine/graph-scene.ts";
import { linkKey } from "../engine/items.ts";
import {
  linkConfirmCopy,
  linkErrorCopy,
  linkResultCopy,
  linkTexts,
  type LinkOutcome,
} from "./link-texts.ts";

const LINK_POLL_MS = 1500;
/** Data that arrives up to this many ms after the refetch still glides in. */
const REVEALING_MS = 1500;
/** How long the canvas takes to glide and to show all new links, and how long they then stand out. */
const REVEAL_MS = 4000;
const HIGHLIGHT_MS = 4000;
const RESULT_TOAST_MS = 8000;

interface LinkState {
  phase: "idle" | "preview" | "confirm" | "running";
  /** It never goes down within a run. */
  percent: number | null;
  /** How the last flow ended, in whose library, and whether the activity page has shown it. */
  last: { profileId: string | undefined; outcome: LinkOutcome; isSeen?: true } | null;
  highlight: Highlight | null;
  /** The run's changes are on their way to the canvas. */
  revealing: boolean;
}

/** The window has one run. It goes on wherever the user goes. */
const state = new Store<LinkState>({
  phase: "idle",
  percent: null,
  last: null,
  highlight: null,
  revealing: false,
});
const update = (change: Partial<LinkState>) => state.set({ ...state.get(), ...change });

async function followProgress(signal: AbortSignal): Promise<void> {
  while (!signal.aborted) {
    const status = await api(routes.graph.linkStatus, { signal }).catch(() => null);
    if (!signal.aborted && status?.running && status.progress)
      update({ percent: Math.max(state.get().percent ?? 0, status.progress.percent) });
    await new Promise((resolve) => setTimeout(resolve, LINK_POLL_MS));
  }
}

async function run({ provider, model }: GraphLinkPreview): Promise<GraphLinkResult> {
  update({ phase: "running", last: null });
  const polling = new AbortController();
  void followProgress(polling.signal);
  try {
    return await api(routes.graph.link, { body: { expectedModel: { provider, model } } });
  } finally {
    polling.abort();
  }
}

async function revealChanges(): Promise<void> {
  update({ revealing: true });
  try {
    await queryClient.invalidateQueries({ queryKey: queryKeys.graph() });
  } finally {
    setTimeout(() => update({ revealing: false }), REVEALING_MS);
  }
}

function highlightLinks(edgeIds: string[], ms: number): void {
  const made = new Set(edgeIds);
  const keys = new Set(
    queryClient
      .getQueriesData<{ edges?: GraphEdge[] }>({ queryKey: queryKeys.graph() })
      .flatMap(([, answer]) => answer?.edges ?? [])
      .filter(({ edgeId }) => made.has(edgeId))
      .map(({ fromNodeId, toNodeId }) => linkKey(fromNodeId, toNodeId)),
  );
  if (!keys.size) return;
  update({ highlight: { keys, until: performance.now() + ms } });
  setTimeout(() => update({ highlight: null }), ms + 100);
}

/** Previews, asks, runs and tells the result. Null when the user declines. */
async function organise(): Promise<LinkOutcome | null> {
  const t = linkTexts();
  const preview = await api(routes.graph.linkPreview);
  if (!preview.analyzed || !preview.stale) {
    const text = t(preview.analyzed ? "noChangeSince" : "noNodes");
    toast(text);
    return { text, tone: "info" };
  }
  update({ phase: "confirm" });
  const { endpoints } = (await readModelPrefs()).prefs;
  if (!(await confirm({ ...linkConfirmCopy(preview, endpoints), tone: "primary" }))) return null;

  const result = await run(preview);
  await revealChanges();
  const { text, tone } = linkResultCopy(result);
  const hasFailed = tone === "error";
  const delay = !hasFailed && result.edgeIds.length ? REVEAL_MS : 0;
  setTimeout(
    () => toast(text, tone, RESULT_TOAST_MS, hasFailed ? undefined : t("doneTitle")),
    delay,
  );
  highlightLinks(result.edgeIds, delay + HIGHLIGHT_MS);
  return { text, tone };
}

async function start(): Promise<void> {
  if (state.get().phase !== "idle") return;
  const profileId = openLibraryId();
  update({ phase: "preview" });
  const outcome = await organise().catch((error: unknown): LinkOutcome => {
    const text = linkErrorCopy(error);
    toast(text, "error", 5000);
    return { text, tone: "error" };
  });
  update({ phase: "idle", percent: null, ...(outcome && { last: { profileId, outcome } }) });
}

function markSeen(): void {
  const { last } = state.get();
  if (last) update({ last: { ...last, isSeen: true } });
}

export type GraphLink = ReturnType<typeof useGraphLink>;

/** The run in which the default model organises the graph into topics. Every caller sees the same run. */
export function useGraphLink() {
  const { last, ...now } = useStore(state);
  const profileId = useProfiles().data?.currentId;
  const outcome = last && last.profileId === profileId ? last.outcome : null;
  return {
    ...now,
    running: now.phase !== "idle",
    outcome,
    hasUnseenOutcome: outcome !== null && !last?.isSeen,
    markSeen,
    start,
  };
}
