import { ownAliases, resolveEntity, type EntityResolution } from "#memory";
import type { AssetChange } from "#model-results";
import { newId, type ContributionRecord } from "#store";
import { normalizeName } from "#text";
import type { EntityKind } from "#vocabulary";
import type { StagedAsset } from "../staging/staged-window.ts";
import { classify, sayingOf } from "./classified-asset.ts";
import { keepUsersWord } from "./keep-users-word.ts";
import { mergeAssertionInto, restatementBaseOf } from "./merge-assertion.ts";
import { union, type Saying } from "./saying.ts";
import type { WindowPublication } from "./window-publication.ts";

/** An asset, and the contribution of the run that says it. */
export type PlacedAsset = { asset: AssetChange; contribution: ContributionRecord };

/**
 * Gives each asset of the window its node. It joins the node where the run has spoken of the same thing.
 * A match with an entity of other records is only proposed to the user, unless the user has confirmed it.
 */
export function publishAssets(window: WindowPublication): PlacedAsset[] {
  const placed: PlacedAsset[] = [];
  for (const staged of window.staged.assets) {
    let node = window.boundTo(staged.localId);
    if (!node) {
      const classified = classify(window, staged);
      const saying = sayingOf(window, staged, classified);
      const contribution = place(window, staged, classified.asset, saying);
      placed.push({ asset: classified.asset, contribution });
      node = { memoryKind: "node", memoryId: contribution.memoryId };
      window.bind(staged.localId, node);
      window.tighten(node, staged.callPolicy);
    }
    window.run.references.nameInWindow(staged.change.name, node.memoryId);
  }
  return placed;
}

function place(
  window: WindowPublication,
  staged: StagedAsset,
  asset: AssetChange,
  saying: Saying,
): ContributionRecord {
  const { run } = window;
  const isEntity = asset.assetClass === "entity";
  const referredId = isEntity ? null : run.restatedNodeOf(asset.existingAssetRef);
  const aliases = isEntity
    ? ownAliases(run.store, { ...asset, domain: asset.scope?.domain })
    : asset.aliases;
  const nodeId = run.statements.findNode({ ...asset, aliases }, referredId);
  return nodeId
    ? joinNode(window, staged, saying, nodeId)
    : openNode(window, staged, asset, saying, referredId);
}

/** Folds a statement into the one that says the same, or adds it to the node as one of its own. */
function joinNode(
  window: WindowPublication,
  { quotes }: StagedAsset,
  saying: Saying,
  nodeId: string,
): ContributionRecord {
  const { run } = window;
  const isEntity = saying.assetClass === "entity";
  const onNode = run.statements.onNode(nodeId);
  const repeated = isEntity ? undefined : onNode.repeating(saying);
  const base = isEntity ? onNode.all[0] : (repeated ?? onNode.firstCompatible(saying));
  if (base && (isEntity || repeated)) {
    const names = base.assertion.aliases?.length;
    const evidenceIds = window.support(base, quotes);
    window.revise(base, mergeAssertionInto(base.assertion, saying, evidenceIds));
    // Later entities are compared with the names in its row.
    const hasNewName = base.assertion.aliases?.length !== names;
    if (isEntity && hasNewName) run.writeRow(base, window.reason);
    return base;
  }
  const attributes = {
    ...saying.attributes,
    seq: onNode.all.length,
    // Whether it says the same in other words is decided once the whole run is published.
    ...(base && { restatement: { of: restatementBaseOf(base), state: "pending" } }),
  };
  const contribution = window.contribute("node", nodeId, { ...saying, attributes }, quotes);
  keepUsersWord(window, contribution);
  return contribution;
}

/** The run speaks of something for the first time. `referredId` is the node that the model says it restates. */
function openNode(
  window: WindowPublication,
  staged: StagedAsset,
  asset: AssetChange,
  saying: Saying,
  referredId: string | null,
): ContributionRecord {
  const { run, outcome } = window;
  const restatedId = referredId && run.before.hasSaid(referredId, asset) ? referredId : null;
  const { nodeId, isNew, identityAmbiguous, mergeCandidates } = identify(
    window,
    staged,
    asset,
    run.saidBefore("node", saying, staged.quotes) ?? restatedId,
  );
  for (const { otherId, reason } of mergeCandidates) {
    run.store.merges.propose({
      candidateId: newId("merge"),
      aId: nodeId,
      bId: otherId,
      kind: asset.kind,
      reason,
      status: "pending",
      createdAt: window.at,
      decidedAt: null,
    });
  }
  // The user may have answered when an earlier reading asked.
  const isOpen = identityAmbiguous && run.store.merges.isPending(nodeId, "model_link");
  const attributes = { ...saying.attributes, ...(isOpen && { identityAmbiguous }) };
  // A known entity keeps its name, and is found by the one that this record gives it too.
  const isRenamed = !isNew && normalizeName(run.nameOf(nodeId)) !== normalizeName(asset.name);
  const aliases = isRenamed ? union([asset.name], saying.aliases) : saying.aliases;
  const says = { ...saying, attributes, aliases };
  const contribution = window.contribute("node", nodeId, says, staged.quotes);
  keepUsersWord(window, contribution);
  outcome.nodeIds.push(nodeId);
  // Later entities find this one by the names in its row.
  if (isNew && asset.assetClass === "entity") run.writeRow(contribution, window.reason);
  return contribution;
}

/** `saidBeforeId`: the node in which an earlier reading of the record said the same. */
function identify(
  { run: { store } }: WindowPublication,
  { localId }: StagedAsset,
  { assetClass, kind, name, aliases, scope, existingAssetRef }: AssetChange,
  saidBeforeId: string | null,
): EntityResolution {
  const existingRef = existingAssetRef ?? null;
  if (assetClass === "entity") {
    const mention = { localId, name, aliases, domain: scope?.domain, existingRef };
    const resolved = resolveEntity(store, { ...mention, kind: kind as EntityKind });
    if (!resolved.isNew || !saidBeforeId) return resolved;
    const mergeCandidates = resolved.mergeCandidates.filter(
      ({ otherId }) => otherId !== saidBeforeId,
    );
    return { ...resolved, nodeId: saidBeforeId, isNew: false, mergeCandidates };
  }
  const isLinked = existingRef !== null && store.graph.getNode(existingRef) !== null;
  return {
    nodeId: saidBeforeId ?? newId("node"),
    isNew: !saidBeforeId,
    identityAmbiguous: false,
    mergeCandidates:
      isLinked && existingRef !== saidBeforeId
        ? [{ otherId: existingRef, reason: "model_link" }]
        : [],
  };
}
