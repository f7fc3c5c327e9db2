import { CognitionKind } from "#vocabulary";
import { parseJson, toJson } from "../sql/columns.ts";
import type { SqlDatabase } from "../sql/driver.ts";
import { among } from "./schema-check.ts";

// Opinions were once knowledge, and products a kind of entity. What may be replayed into memories is
// renamed; quotes, evidence and earlier versions keep the words of their time.

type Asset = { assetClass?: string; kind?: string; attributes?: { dedupeKey?: string } };

/** What a column of an old node row becomes. */
export function convertNode(column: string): string {
  if (column === "asset_class") {
    return `iif(asset_class = 'knowledge' AND kind IN ${among(CognitionKind)}, 'cognition', asset_class)`;
  }
  if (column === "kind") return "iif(asset_class = 'entity' AND kind = 'product', 'concept', kind)";
  return column;
}

export function renameRetiredKinds(db: SqlDatabase): void {
  db.exec("UPDATE merge_candidates SET kind = 'concept' WHERE kind = 'product'");
  db.exec(`
    UPDATE memory_contributions SET assertion_json = json_set(assertion_json, '$.assetClass', 'cognition')
    WHERE memory_kind = 'node' AND json_extract(assertion_json, '$.assetClass') = 'knowledge'
      AND json_extract(assertion_json, '$.kind') IN ${among(CognitionKind)}`);
  rewrite(db, "memory_contributions", "assertion_json", renameProduct);
  rewrite(db, "extraction_windows", "staged_json", (staged) => {
    for (const { change } of staged.assets ?? []) if (change) renameProduct(change);
    if (staged.phase === "first-pass") staged.result?.assets?.forEach(renameProduct);
  });
}

type Staged = { phase?: string; assets?: { change?: Asset }[]; result?: { assets?: Asset[] } };

function renameProduct(asset: Asset): void {
  if (asset.assetClass !== undefined && asset.assetClass !== "entity") return;
  if (asset.kind === "product") asset.kind = "concept";
  const key = asset.attributes?.dedupeKey;
  if (key) asset.attributes!.dedupeKey = key.replace(/^(entity\|)?product\|/, "$1concept|");
}

/** Changes the JSON texts of a column that speak of products, where there is something to change. */
function rewrite(
  db: SqlDatabase,
  table: string,
  column: string,
  change: (value: Asset & Staged) => void,
): void {
  const rows = db.prepare<{ id: number; text: string }>(
    `SELECT rowid AS id, ${column} AS text FROM ${table}
     WHERE instr(${column}, '"product"') OR instr(${column}, 'product|')`,
  );
  const update = db.prepare(`UPDATE ${table} SET ${column} = ? WHERE rowid = ?`);
  for (const { id, text } of rows.all()) {
    const value = parseJson<(Asset & Staged) | null>(text, null);
    if (value === null) continue;
    change(value);
    if (toJson(value) !== text) update.run(toJson(value), id);
  }
}
