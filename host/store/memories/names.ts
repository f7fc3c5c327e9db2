import { normalizeName } from "#text";
import { EntityKind } from "#vocabulary";
import { LISTED } from "../sql/conditions.ts";
import type { SqlDatabase, SqlStatement } from "../sql/driver.ts";
import { KNOWN_NAME, toKnownName } from "./graph-records.ts";
import type { KnownName, KnownNameRow, NodeRecord } from "./graph-records.ts";
import { shortHash } from "../ids.ts";

export type NamedNode = Pick<NodeRecord, "nodeId" | "assetClass" | "kind" | "name" | "aliases">;

/**
 * Finds entities by name among any number of them. Names are asked for and kept in their normal form;
 * entities that are superseded, or of which no record speaks any more, don't count.
 */
export class EntityNames {
  readonly #forget: SqlStatement;
  readonly #add: SqlStatement;
  readonly #markAlias: SqlStatement;
  readonly #find: SqlStatement<KnownNameRow>;
  readonly #aliasTarget: SqlStatement<{ to_node_id: string }>;

  constructor(db: SqlDatabase) {
    this.#forget = db.prepare("DELETE FROM node_names WHERE node_id = ?");
    this.#add = db.prepare(
      `INSERT OR IGNORE INTO node_names (node_id, name_key, entity_kind, name, may_be_alias)
       VALUES (@nodeId, @key, @entityKind, @name,
         EXISTS (SELECT 1 FROM graph_edges WHERE from_node_id = @nodeId AND relation = 'alias_of'))`,
    );
    this.#markAlias = db.prepare("UPDATE node_names SET may_be_alias = 1 WHERE node_id = ?");
    // A person is a new entity in every record, so only the first entities of each key are read.
    this.#find = db.prepare(
      `SELECT ${KNOWN_NAME} FROM graph_nodes WHERE rowid IN (
         SELECT found.rowid FROM json_each(@keys) AS wanted CROSS JOIN json_each(@kinds) AS of_kind
         CROSS JOIN graph_nodes AS found ON found.rowid IN (
           SELECT node.rowid FROM node_names AS named CROSS JOIN graph_nodes AS node USING (node_id)
           WHERE name_key = wanted.value AND entity_kind = of_kind.value
             AND node.lifecycle_status <> 'superseded' AND node.candidate_reason IS NOT 'run_failed'
           ORDER BY named.name, named.node_id LIMIT @limit
         )
       ) ORDER BY name, node_id LIMIT @limit`,
    );
    this.#aliasTarget = db.prepare(
      `SELECT to_node_id FROM node_names AS named INDEXED BY node_names_alias_idx
       CROSS JOIN graph_nodes USING (node_id) CROSS JOIN graph_edges ON from_node_id = node_id
       WHERE name_key IN ${LISTED} AND may_be_alias AND entity_kind = ?
         AND relation = 'alias_of' AND status = 'active' AND lifecycle_status <> 'superseded'
       ORDER BY named.name, node_id LIMIT 1`,
    );
  }

  /** The entities with one of these names or aliases, by name and id; of every kind when it is null. */
  called(names: readonly string[], kind: EntityKind | null, limit = 1000): KnownName[] {
    const kinds = JSON.stringify(kind ? [kind] : EntityKind);
    return this.#find.all({ keys: JSON.stringify(names), kinds, limit }).map(toKnownName);
  }

  /** The node that the first entity with one of these names is an alias of. */
  aliasTarget(names: readonly string[], kind: EntityKind): string | null {
    return this.#aliasTarget.get(JSON.stringify(names), kind)?.to_node_id ?? null;
  }

  /**
   * Every entity with a name that shares at least nine tenths of its character pairs with one of these,
   * and some with fewer: the caller compares. Names of fewer than three pairs are not looked for.
   */
  maybeSimilar(names: readonly string[], kind: EntityKind, limit = 1000): KnownName[] {
    return this.called(names.flatMap(keysToFind), kind, limit);
  }

  /** Keeps the names of a node that has just been written. All classes are found by exact name. */
  write({ nodeId, assetClass, kind, name, aliases }: NamedNode): void {
    const names = [name, ...aliases].map(normalizeName).filter(Boolean);
    this.#forget.run(nodeId);
    const isEntity = assetClass === "entity";
    const entity = isEntity ? { entityKind: kind, name } : { entityKind: null, name: null };
    for (const key of isEntity ? [...names, ...names.flatMap(keysOf)] : names) {
      this.#add.run({ nodeId, key, ...entity });
    }
  }

  /** Notes that an "alias_of" edge starts at the node. The note may outlive the edge: readers check. */
  markAlias(nodeId: string): void {
    this.#markAlias.run(nodeId);
  }
}

// Similar names are found without comparing them all: the pairs of a name are dealt into groups by a fixed
// rule, and there is one group more than pairs in which a similar name can differ. By the pigeonhole
// principle, at least one group is the same in both names, and each group's digest is a key under which the
// name is kept. Keys stand beside the names themselves: they begin with a space, which no normal form holds.

const FEWEST_PAIRS = 3;

/** The pairs of neighbouring characters in a name; a lone character stands for itself. */
export function nameShingles(name: string): Set<string> {
  const characters = Array.from(name);
  if (characters.length < 2) return new Set(characters);
  return new Set(characters.slice(1).map((character, at) => characters[at]! + character));
}

function groupsFor(pairs: number): number {
  return Math.floor(pairs / 9) + 1;
}

function keysOf(name: string): string[] {
  const pairs = nameShingles(name);
  return pairs.size < FEWEST_PAIRS ? [] : groupKeys(pairs, groupsFor(pairs.size));
}

/** A similar name can have a tenth more or fewer pairs, and then another number of groups. */
function keysToFind(name: string): string[] {
  const pairs = nameShingles(name);
  if (pairs.size < FEWEST_PAIRS) return [];
  const fewest = groupsFor(Math.ceil((pairs.size * 9) / 10));
  const most = groupsFor(Math.floor((pairs.size * 10) / 9));
  const keys: string[] = [];
  for (let groups = fewest; groups <= most; groups++) keys.push(...groupKeys(pairs, groups));
  return keys;
}

function groupKeys(pairs: Set<string>, count: number): string[] {
  const groups: string[][] = Array.from({ length: count }, () => []);
  for (const pair of [...pairs].toSorted()) groups[groupOf(pair, count)]!.push(pair);
  return groups.map((group, index) => ` ${shortHash(`${count} ${index} ${group.join(" ")}`)}`);
}

/** Spreads pairs evenly, also those of successive numbers. */
function groupOf(pair: string, count: number): number {
  let mixed = 0;
  for (const character of pair) mixed = Math.imul(mixed ^ character.codePointAt(0)!, 0x9e3779b1);
  return ((mixed ^ (mixed >>> 15)) >>> 0) % count;
}
