import { ReadingThread } from "#threads";
import type { questions as ofGraph } from "./graph/graph-worker.ts";
import type { questions as ofRecords } from "./records-worker.ts";
import type { questions as ofTimeline } from "./timeline/timeline-worker.ts";

/** Builds the views of the graph, and keeps the last of each kind. */
export const graphThread = new ReadingThread<typeof ofGraph>(
  new URL("./graph/graph-worker.ts", import.meta.url),
);

/** A thread of its own, so that the timeline never waits for a view of the graph. */
export const timelineThread = new ReadingThread<typeof ofTimeline>(
  new URL("./timeline/timeline-worker.ts", import.meta.url),
);

export const recordsThread = new ReadingThread<typeof ofRecords>(
  new URL("./records-worker.ts", import.meta.url),
);
