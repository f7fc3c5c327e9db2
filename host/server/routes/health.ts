import { Hono } from "hono";
import { config } from "#configuration";
import { nowIso } from "#store";

/** Tells anyone on this computer that the library is served, and nothing about it. */
export const healthApp = new Hono().get("/api/health", (c) =>
  c.json({
    status: "ok",
    env: config.KESTRILON_ENV,
    port: config.PORT,
    storage: "sqlite",
    engine: "host-injected",
    timestamp: nowIso(),
  }),
);
