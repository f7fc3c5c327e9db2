import { nodeCandidateKey } from "#memory";
import type { Assertion, ContributionRecord } from "#store";
import { NodeStatements } from "./node-statements.ts";

/**
 * What one run says about nodes, found again by name: a run speaks of one thing in one place. A name
 * counts only among things of the same class and kind.
 */
export class RunStatements {
  readonly #byNode = new Map<string, NodeStatements>();
  // Of several that bear a name, the first one counts.
  readonly #named = new Map<string, ContributionRecord>();
  readonly #onceNamed = new Map<string, ContributionRecord>();
  readonly #aliased = new Map<string, ContributionRecord>();

  /** Takes in a contribution, or the names that a known one has gained. */
  add(contribution: ContributionRecord): void {
    const { memoryId, assertion } = contribution;
    this.onNode(memoryId).add(contribution);
    remember(this.#named, [assertion.name ?? ""], contribution);
    remember(this.#onceNamed, mergedNamesOf(contribution), contribution);
    remember(this.#aliased, assertion.aliases ?? [], contribution);
  }

  /** The run's contributions to a node. */
  onNode(nodeId: string): NodeStatements {
    return this.#byNode.getOrInsertComputed(nodeId, () => new NodeStatements());
  }

  /** The node of which the run has spoken before; `referredId` is the one that the model says it is. */
  findNode(
    {
      assetClass,
      kind,
      name,
      aliases = [],
    }: Pick<Assertion, "assetClass" | "kind" | "name" | "aliases">,
    referredId: string | null,
  ): string | null {
    const keyOf = (name: string) => nodeCandidateKey(assetClass, kind ?? "", name);
    const isSameKind = ({ assertion }: ContributionRecord) =>
      assertion.assetClass === assetClass && assertion.kind === kind;
    const ownKey = keyOf(name ?? "");
    const found =
      this.#named.get(ownKey) ??
      (referredId ? this.onNode(referredId).all.find(isSameKind) : undefined) ??
      this.#onceNamed.get(ownKey) ??
      // Only entities are matched by their aliases: statements that share one may say different things.
      (assetClass === "entity" ? this.#alsoCalled(ownKey, aliases.map(keyOf)) : undefined);
    return found?.memoryId ?? null;
  }

  /** Matches aliases with names, never with other aliases: two things may go by the same short name. */
  #alsoCalled(ownKey: string, aliasKeys: readonly string[]): ContributionRecord | undefined {
    const byName = (key: string) => this.#named.get(key) ?? this.#onceNamed.get(key);
    return this.#aliased.get(ownKey) ?? aliasKeys.map(byName).find(Boolean);
  }
}

function remember(
  index: Map<string, ContributionRecord>,
  names: readonly string[],
  contribution: ContributionRecord,
): void {
  const { assetClass, kind } = contribution.assertion;
  for (const name of names) {
    const key = nodeCandidateKey(assetClass, kind ?? "", name);
    if (!index.has(key)) index.set(key, contribution);
  }
}

/** The other names under which the contribution was mentioned. */
export function mergedNamesOf({ assertion }: ContributionRecord): string[] {
  return (assertion.attributes?.mergedNames as string[] | undefined) ?? [];
}
