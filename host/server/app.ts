import { Hono } from "hono";
import { HTTPException } from "hono/http-exception";
import { messages } from "#language";
import { requireAuth, type RequestState } from "./authentication.ts";
import { errorAnswer, errorResponse, routeNotFound } from "./http-error.ts";
import { routeMessages } from "./messages.ts";
import { cliSessionsApp } from "./routes/cli-sessions.ts";
import { correctionsApp } from "./routes/corrections.ts";
import { deletionApp } from "./routes/deletion.ts";
import { dictionaryApp } from "./routes/dictionary.ts";
import { exportApp } from "./routes/export.ts";
import { graphLinkApp } from "./routes/graph-link.ts";
import { graphApp } from "./routes/graph.ts";
import { graphGrowthApp } from "./routes/growth.ts";
import { healthApp } from "./routes/health.ts";
import { ingestApp } from "./routes/ingest.ts";
import { libraryApp } from "./routes/library.ts";
import { mcpApp } from "./routes/mcp.ts";
import { memoryApp } from "./routes/memory.ts";
import { originalsApp } from "./routes/originals.ts";
import { plovikApp } from "./routes/plovik.ts";
import { recordsApp } from "./routes/records.ts";
import { retryApp } from "./routes/retry.ts";
import { reviewsApp } from "./routes/reviews.ts";
import { runsApp } from "./routes/runs.ts";
import { ingestSessionApp } from "./routes/session-ingest.ts";
import { timelineApp } from "./routes/timeline.ts";
import { uploadApp } from "./routes/upload.ts";
import { wipeApp } from "./routes/wipe.ts";

const groups = [
  ingestApp,
  ingestSessionApp,
  cliSessionsApp,
  uploadApp,
  retryApp,
  recordsApp,
  originalsApp,
  deletionApp,
  wipeApp,
  runsApp,
  correctionsApp,
  graphApp,
  graphGrowthApp,
  reviewsApp,
  timelineApp,
  memoryApp,
  libraryApp,
  dictionaryApp,
  graphLinkApp,
  exportApp,
  plovikApp,
];

/** All routes of the library. The first that fits a request answers it. */
export function createApp(): Hono<RequestState> {
  const app = new Hono<RequestState>();
  app.route("/", healthApp);
  app.route("/", mcpApp);
  app.use("/api/*", requireAuth);

  for (const group of groups) app.route("/", group);

  app.notFound(({ req }) => routeNotFound(req));
  app.onError((error) => {
    if (!(error instanceof HTTPException)) return errorResponse(error, "app");
    return errorAnswer(error.status, {
      error: messages(routeMessages).invalidRequest,
      code: "invalid_request",
      details: { message: error.message },
    });
  });
  return app;
}
