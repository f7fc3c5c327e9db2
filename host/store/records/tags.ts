import { toJson } from "../sql/columns.ts";
import { LISTED, pageLimit } from "../sql/conditions.ts";
import type { SqlDatabase } from "../sql/driver.ts";
import { newId, nowIso } from "../ids.ts";
import { plain, recordTable } from "../sql/record-table.ts";

/** Who set a tag: a model or the user. */
export type TagOrigin = "ai" | "user";

export type TagRecord = { tagId: string; name: string; color: string | null; createdAt: string };

/** A tag with the number of its links; `heat` adds up how often its nodes were in contact. */
export type TagUsage = TagRecord & { nodeCount: number; sourceCount: number; heat: number };

const TAGS = recordTable<TagRecord>("tags", "tagId", {
  tagId: plain,
  name: plain,
  color: plain,
  createdAt: plain,
});

const LINKS = {
  source: { table: "source_tags", owner: "source_id" },
  node: { table: "node_tags", owner: "node_id" },
} as const;

type Link = (typeof LINKS)[keyof typeof LINKS];

const MOST_LISTED = 500;

export class SqliteTagStore {
  readonly #db: SqlDatabase;

  constructor(db: SqlDatabase) {
    this.#db = db;
  }

  list(): TagRecord[] {
    return this.#db.prepare("SELECT * FROM tags ORDER BY name").all().map(TAGS.toRecord);
  }

  /** The tag of exactly this name. */
  find(name: string): TagRecord | null {
    const row = this.#db.prepare("SELECT * FROM tags WHERE name = ?").get(name);
    return row && TAGS.toRecord(row);
  }

  /** The most touched first. Contacts before `since` don't count. */
  listWithHeat(since = "", limit = 50): TagUsage[] {
    const heat = `(SELECT COALESCE(SUM(contact_count), 0)
      FROM node_tags JOIN graph_nodes USING (node_id)
      WHERE node_tags.tag_id = tags.tag_id AND (@since = '' OR last_contact >= @since))`;
    return this.#listUsage(heat, "heat DESC, name", {
      since,
      limit: pageLimit(limit, MOST_LISTED),
    });
  }

  /** The most used first; heat is left at 0. */
  listByUsage(limit = 100): TagUsage[] {
    return this.#listUsage("0", "source_count DESC, node_count DESC, name", {
      limit: pageLimit(limit, MOST_LISTED),
    });
  }

  /** The tags with these names, made where they are missing. */
  ensure(names: readonly string[]): TagRecord[] {
    const wanted = [...new Set(names.map((name) => name.trim()))].filter(Boolean);
    const insert = this.#db.prepare(`${TAGS.insertSql} ON CONFLICT (name) DO NOTHING`);
    for (const name of wanted) {
      const tag = { tagId: newId("tag"), name, color: null, createdAt: nowIso() };
      insert.run(...TAGS.toParameters(tag));
    }
    return this.#db
      .prepare("SELECT * FROM tags WHERE name IN (SELECT value FROM json_each(?)) ORDER BY name")
      .all(toJson(wanted))
      .map(TAGS.toRecord);
  }

  /** The source has these tags and no others. */
  setForSource(sourceId: string, tagIds: readonly string[], origin: TagOrigin): void {
    this.#replace(LINKS.source, sourceId, tagIds, origin, ["ai", "user"]);
  }

  /** The node has these tags and no others. */
  setForNode(nodeId: string, tagIds: readonly string[], origin: TagOrigin): void {
    this.#replace(LINKS.node, nodeId, tagIds, origin, ["ai", "user"]);
  }

  /** Replaces only what the same origin has set before. */
  replaceSourceTags(sourceId: string, tagIds: readonly string[], origin: TagOrigin): void {
    this.#replace(LINKS.source, sourceId, tagIds, origin, [origin]);
  }

  /** A tag that is there already keeps its origin. */
  addSourceTags(sourceId: string, tagIds: readonly string[], origin: TagOrigin): void {
    this.#add(LINKS.source, sourceId, tagIds, origin);
  }

  /** A tag that is there already keeps its origin. */
  addNodeTags(nodeId: string, tagIds: readonly string[], origin: TagOrigin): void {
    this.#add(LINKS.node, nodeId, tagIds, origin);
  }

  /** Takes tags that a model has set from a source, and deletes those that nothing has any more. */
  forgetForSource(sourceId: string, tagIds: readonly string[]): void {
    const ids = toJson(tagIds);
    this.#db
      .prepare(
        `DELETE FROM source_tags WHERE source_id = ? AND origin = 'ai' AND tag_id IN ${LISTED}`,
      )
      .run(sourceId, ids);
    this.#db
      .prepare(
        `DELETE FROM tags WHERE tag_id IN ${LISTED}
         AND NOT EXISTS (SELECT 1 FROM source_tags WHERE tag_id = tags.tag_id)
         AND NOT EXISTS (SELECT 1 FROM node_tags WHERE tag_id = tags.tag_id)`,
      )
      .run(ids);
  }

  listForSource(sourceId: string): TagRecord[] {
    return this.listForSources([sourceId]).get(sourceId) ?? [];
  }

  listForNode(nodeId: string): TagRecord[] {
    return this.listForNodes([nodeId]).get(nodeId) ?? [];
  }

  /** The tags of many sources in one query; a source without any is left out. */
  listForSources(sourceIds: readonly string[]): Map<string, TagRecord[]> {
    return this.#listFor(LINKS.source, sourceIds);
  }

  /** The tags of many nodes in one query; a node without any is left out. */
  listForNodes(nodeIds: readonly string[]): Map<string, TagRecord[]> {
    return this.#listFor(LINKS.node, nodeIds);
  }

  rename(tagId: string, name: string): void {
    this.#db.prepare("UPDATE tags SET name = ? WHERE tag_id = ?").run(name.trim(), tagId);
  }

  /** Everything that has the first tag gets the second instead. */
  mergeInto(fromTagId: string, toTagId: string): void {
    if (fromTagId === toTagId) return;
    this.#db.transaction(() => {
      for (const { table, owner } of Object.values(LINKS)) {
        this.#db
          .prepare(
            `INSERT INTO ${table} (${owner}, tag_id, origin, created_at)
             SELECT ${owner}, ?, origin, created_at FROM ${table} WHERE tag_id = ?
             ON CONFLICT DO NOTHING`,
          )
          .run(toTagId, fromTagId);
      }
      this.#db.prepare("DELETE FROM tags WHERE tag_id = ?").run(fromTagId);
    });
  }

  #replace(
    link: Link,
    ownerId: string,
    tagIds: readonly string[],
    origin: TagOrigin,
    replaced: readonly TagOrigin[],
  ): void {
    this.#db.transaction(() => {
      this.#db
        .prepare(
          `DELETE FROM ${link.table}
           WHERE ${link.owner} = ? AND origin IN (SELECT value FROM json_each(?))`,
        )
        .run(ownerId, toJson(replaced));
      this.#add(link, ownerId, tagIds, origin);
    });
  }

  #add(
    { table, owner }: Link,
    ownerId: string,
    tagIds: readonly string[],
    origin: TagOrigin,
  ): void {
    this.#db
      .prepare(
        `INSERT INTO ${table} (${owner}, tag_id, origin, created_at)
         SELECT ?, value, ?, ? FROM json_each(?) WHERE TRUE ON CONFLICT DO NOTHING`,
      )
      .run(ownerId, origin, nowIso(), toJson(tagIds));
  }

  #listFor({ table, owner }: Link, ownerIds: readonly string[]): Map<string, TagRecord[]> {
    const rows = this.#db
      .prepare(
        `SELECT ${owner} AS owner_id, tags.* FROM ${table} JOIN tags USING (tag_id)
         WHERE ${owner} IN (SELECT value FROM json_each(?)) ORDER BY name`,
      )
      .all(toJson(ownerIds));
    const byOwner = Map.groupBy(rows, (row) => row.owner_id as string);
    return new Map([...byOwner].map(([ownerId, own]) => [ownerId, own.map(TAGS.toRecord)]));
  }

  #listUsage(
    heat: string,
    order: string,
    parameters: { since?: string; limit: number },
  ): TagUsage[] {
    return this.#db
      .prepare(
        `SELECT tags.*, ${heat} AS heat,
           (SELECT COUNT(*) FROM node_tags WHERE node_tags.tag_id = tags.tag_id) AS node_count,
           (SELECT COUNT(*) FROM source_tags WHERE source_tags.tag_id = tags.tag_id) AS source_count
         FROM tags ORDER BY ${order} LIMIT @limit`,
      )
      .all(parameters)
      .map((row) => ({
        ...TAGS.toRecord(row),
        nodeCount: row.node_count as number,
        sourceCount: row.source_count as number,
        heat: row.heat as number,
      }));
  }
}
