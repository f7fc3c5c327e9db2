import type { NodeHit } from "#memory-tools";
import type { NodeRecord } from "#store";
import { opinionStateOf } from "#vocabulary";
import { refused, type HitAdmission } from "./admission.ts";
import type { HitContext } from "./context.ts";
import { headed } from "./headed.ts";
import { readMemory } from "./read-memory.ts";
import { withheldOutside } from "./withheld-outside.ts";

/** A node's hit, with two fields that the tools' contract leaves out. */
export type NodeReading = NodeHit & Pick<NodeRecord, "aboutEntityIds" | "sourceEventIds">;

/** A node as this reader may see it, whatever the node was derived from. */
export function admitNode(context: HitContext, node: NodeRecord): HitAdmission<NodeReading> {
  if (withheldOutside(context, node)) return refused("soft_only_off");
  const { nodeId, name, aliases, assetClass } = node;
  const memory = { memoryKind: "node", memoryId: nodeId, row: node, assetClass } as const;
  const visible = readMemory(context, memory);
  if (!visible.allowed) return visible;
  const { descriptions, representative } = visible;
  const hit: NodeReading = {
    type: "node",
    id: nodeId,
    memoryRevision: context.revision,
    provisional: node.provisional,
    text: headed(name, descriptions),
    lifecycleStatus: node.lifecycleStatus,
    candidateReason: node.candidateReason,
    scope: node.scope,
    name,
    assetClass,
    kind: node.kind,
    domain: node.domain,
    description: descriptions.join("\n"),
    aliases,
    assertedBy: representative.assertedBy,
    assertedName: representative.assertedName,
    assertedEntityId: representative.assertedEntityId,
    attributionBasis: representative.attributionBasis,
    opinionState: opinionStateOf(representative),
    stance: representative.stance,
    evidenceLevel: node.evidenceLevel,
    verificationStatus: node.verificationStatus,
    aboutEntityIds: node.aboutEntityIds,
    sourceEventIds: node.sourceEventIds,
    evidence: visible.evidence,
    claims: visible.claims,
  };
  const visibleText = [name, ...aliases, ...descriptions].join(" ");
  return { allowed: true, hit, tags: visible.tags, visibleText };
}
