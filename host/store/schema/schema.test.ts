/*
 * Tests the CHECK constraints of the tables. Each case first inserts a row that the schema must
 * take, then the same row with one value changed or added, which must be refused. The helper fills
 * the other required text columns, so a case names only what matters to its check.
 */
import { expect, test } from "vitest";
import { openTestDatabase } from "#test/samples/store";

/** Inserts a row with these values; what else the table requires is filled in. */
function insert(table: string, values: Record<string, string | number | null>) {
  const db = openTestDatabase();
  // The filler names no parent row, so an enforced foreign key could refuse a row that the case
  // expects to be accepted.
  db.exec("PRAGMA foreign_keys = OFF");
  const required = db
    .prepare<{ name: string }>(
      `SELECT name FROM pragma_table_info(?) WHERE "notnull" AND dflt_value IS NULL AND type = 'TEXT'`,
    )
    .all(table);
  // The case's own values come last and win over the filler.
  const row = { ...Object.fromEntries(required.map(({ name }) => [name, "x"])), ...values };
  const names = Object.keys(row);
  const parameters = names.map((name) => `@${name}`).join(", ");
  db.prepare(`INSERT INTO ${table} (${names.join(", ")}) VALUES (${parameters})`).run(row);
}

const edge = { relation: "related_to" };
const evidence = { kind: "quote", memory_kind: "node", match_status: "matched" };

test.each([
  ["graph_nodes", { asset_class: "cognition", kind: "opinion" }, { asset_class: "knowledge" }],
  ["graph_nodes", { asset_class: "nav", kind: "root" }, { provisional: 2 }],
  ["graph_nodes", { asset_class: "entity", kind: "concept" }, { scope: "task" }],
  ["graph_edges", { ...edge, weight: null }, { weight: 1.5 }],
  ["graph_edges", { relation: "member_of_cluster" }, { relation: "knows" }],
  ["memory_events", { event_type: "event", occurred_at: null }, { time_precision: "quarter" }],
  ["memory_evidence", { ...evidence, span_start: 10 }, { span_end: 10 }],
  ["redactions", { target_kind: "node", span_start: 0, span_end: 1 }, { span_start: -1 }],
  ["user_dictionary", { entry_type: "term", candidates: "no JSON" }, { entry_type: "nickname" }],
  ["settings", { value: "true" }, { value: "yes" }],
])("%s takes %j but not with %j", (table, accepted, refused) => {
  insert(table, accepted);
  // The message is compared because a NOT NULL or syntax error would otherwise pass as a refusal.
  expect(() => insert(table, { ...accepted, ...refused })).toThrow("CHECK constraint failed");
});
