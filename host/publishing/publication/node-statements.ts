import type { ContributionRecord } from "#store";
import { normalizeName } from "#text";
import { compatibilityKey, descriptionParts } from "./merge-assertion.ts";
import type { Saying } from "./saying.ts";

/**
 * What one run says about one node. A long record may say thousands of things about it, so statements are
 * indexed: a new one isn't compared with each of them.
 */
export class NodeStatements {
  /** In the order in which they were made. */
  readonly all: ContributionRecord[] = [];
  readonly #filed = new Map<ContributionRecord, { position: number; keys: Set<string> }>();
  /** Each list is in the order of `all`. */
  readonly #byKey = new Map<string, ContributionRecord[]>();

  /** Takes in a contribution, or what a known one says now. */
  add(contribution: ContributionRecord): void {
    const known = this.#filed.get(contribution);
    const position = known?.position ?? this.all.push(contribution) - 1;
    const [before, keys] = [known?.keys ?? new Set<string>(), keysOf(contribution.assertion)];
    this.#filed.set(contribution, { position, keys });
    for (const key of before.difference(keys)) {
      const list = this.#byKey.get(key)!;
      list.splice(list.lastIndexOf(contribution), 1);
    }
    for (const key of keys.difference(before)) {
      const list = this.#byKey.getOrInsert(key, []);
      const previous = list.findLastIndex((each) => this.#filed.get(each)!.position < position);
      list.splice(previous + 1, 0, contribution);
    }
  }

  /** The first statement by the same holder and in the same sense. */
  firstCompatible(saying: Saying): ContributionRecord | undefined {
    return this.#byKey.get(keyOf(compatibilityKey(saying), ""))?.[0];
  }

  /** The first compatible statement that has the same description; any, if the new one has none. */
  repeating(saying: Saying): ContributionRecord | undefined {
    return this.#byKey.get(keyOf(compatibilityKey(saying), saying.description ?? ""))?.[0];
  }
}

/** A statement is filed under each line of its description, and under the empty one. */
function keysOf(saying: Saying): Set<string> {
  const compatibility = compatibilityKey(saying);
  const lines = ["", ...descriptionParts(saying.description)];
  return new Set(lines.map((line) => keyOf(compatibility, line)));
}

function keyOf(compatibility: string, description: string): string {
  return compatibility + normalizeName(description);
}
