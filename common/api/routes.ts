import { cliSessionRoutes } from "./cli-sessions.ts";
import { dictionaryRoutes } from "./dictionary.ts";
import { exportRoutes } from "./export.ts";
import { graphRoutes } from "./graph.ts";
import { growthRoutes } from "./growth.ts";
import { ingestRoutes } from "./ingest.ts";
import { memoryRoutes } from "./memory.ts";
import { sourceRoutes } from "./sources.ts";
import { timelineRoutes } from "./timeline.ts";

/** The window's way to the library: one name for each group of routes. */
export const routes = {
  export: exportRoutes,
  graph: graphRoutes,
  growth: growthRoutes,
  sources: sourceRoutes,
  timeline: timelineRoutes,
  ingest: ingestRoutes,
  dictionary: dictionaryRoutes,
  cliSessions: cliSessionRoutes,
  memory: memoryRoutes,
};
