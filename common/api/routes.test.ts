/*
 * Runs the query and body schemas of the routes directly, with no server or handler. One table
 * pairs accepted input with the exact value a handler would get, defaults and conversions
 * included; the other lists input that must fail.
 */
import { expect, test } from "vitest";
import { routes } from "./index.ts";

/**
 * `export` is a reserved word, so it needs another name here.
 */
const { export: exports, graph, ingest, sources, timeline } = routes;

test.each([
  ["nothing", sources.list.query, {}, { limit: 50 }],
  ["a number as text", sources.list.query, { limit: "200", q: "tea" }, { limit: 200, q: "tea" }],
  ["an empty number", sources.detail.query, { bodyLimit: "" }, { bodyLimit: 0 }],
  ["an unknown field", ingest.commit.body, { model: "x" }, {}],
  [
    "a provider alone",
    ingest.commit.body,
    { engine: { provider: "claude" } },
    { engine: { provider: "claude", model: null, thinkingOptionId: null } },
  ],
  [
    "two parts of an export",
    exports.read.query,
    { scopes: "memory,source" },
    { scopes: ["memory", "source"] },
  ],
  ["no body at all", graph.rejectInference.body, undefined, {}],
  ["a scope without its level", graph.updateNode.body, { scope: {} }, { scope: { level: "task" } }],
])("%s is read", (_, schema, given, read) => {
  // Comparing the whole result also shows that unknown fields are dropped.
  expect(schema.parse(given)).toEqual(read);
});

// Empty text converts to 0: `bodyLimit` above accepts that because its range starts at 0, while
// `limit` starts at 1 and refuses it.
test.each([
  ["too large a page", sources.list.query, { limit: "201" }],
  ["an empty page", sources.list.query, { limit: "" }],
  ["half a record", sources.list.query, { limit: "2.5" }],
  ["no engine by name", ingest.commit.body, { engine: null }],
  ["an export of nothing", exports.read.query, { scopes: "" }],
  ["a blank between scopes", exports.read.query, { scopes: "memory, source" }],
  ["a date without a zone", timeline.list.query, { mode: "bound", from: "2026-03-01" }],
  ["a budget below the least", graph.overview.query, { budget: "4" }],
])("%s is refused", (_, schema, given) => {
  expect(schema.safeParse(given).success).toBe(false);
});
