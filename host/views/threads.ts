import { ReadingThread } from "#threads";
import type { questions as ofGraph } from "./graph/graph-worker.ts";
import type { questions as ofRecords } from "./records-worker.ts";
import type { questions as ofTimeline } from "./timeline/timeline-worker.ts";

/** A thread that nobody has asked for so long gives its memory back; the next question waits for a new one. */
const KEPT_SHORTLY = { idleMs: 120_000 };

/** Builds the views of the graph, and keeps the last of each kind. */
export const graphThread = new ReadingThread<typeof ofGraph>(
  new URL("./graph/graph-worker.ts", import.meta.url),
  KEPT_SHORTLY,
);

/** A thread of its own, so that the timeline never waits for a view of the graph. */
export const timelineThread = new ReadingThread<typeof ofTimeline>(
  new URL("./timeline/timeline-worker.ts", import.meta.url),
  KEPT_SHORTLY,
);

export const recordsThread = new ReadingThread<typeof ofRecords>(
  new URL("./records-worker.ts", import.meta.url),
  KEPT_SHORTLY,
);
