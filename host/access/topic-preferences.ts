import type { NodeRecord } from "#store";
import { refused, type HitAdmission } from "./admission.ts";
import type { NodeReading } from "./admit-node.ts";
import type { HitContext } from "./context.ts";
import { admitDerivedNode } from "./derivations.ts";
import { getTopicMembers } from "./topic-members.ts";

const MOST_VISITED = 2000;
/** "3" is the third state of an opinion: the user's own. */
const TAG = "主题:仅本人态3成员";

/** A topic as the user's own opinions in it: never its summary, which also speaks for others. */
export function topicPreferenceHit(
  context: HitContext,
  topic: NodeRecord,
): HitAdmission<NodeReading> {
  const admission = admitDerivedNode({ ...context, purpose: "background" }, topic);
  if (!admission.allowed) return admission;
  const members = visibleMembers(context, topic);
  if (members.length === 0) return refused("no_self_opinion_members");

  const description = members.map((member) => `【${member.name}】${member.description}`).join("\n");
  const evidence = new Map(members.flatMap((m) => m.evidence).map((e) => [e.evidenceId, e]));
  const hit: NodeReading = {
    ...admission.hit,
    text: `${topic.name}:${description}`,
    description,
    aliases: [],
    assertedBy: "unknown",
    assertedName: null,
    assertedEntityId: null,
    attributionBasis: "unknown",
    opinionState: null,
    stance: "quoted",
    evidence: [...evidence.values()],
    claims: members.flatMap(({ claims }) => claims),
  };
  return { allowed: true, hit, tags: [TAG], visibleText: `${topic.name} ${description}` };
}

/** The member nodes that the reader may see, those of topics within the topic too. */
function visibleMembers(context: HitContext, topic: NodeRecord): NodeReading[] {
  const { store } = context;
  const visited = new Set<string>();
  const members: NodeReading[] = [];
  const visit = (topicId: string) => {
    for (const { kind, id } of getTopicMembers(store, topicId)) {
      if (visited.size > MOST_VISITED) return;
      if (kind !== "node" || visited.has(id)) continue;
      visited.add(id);
      const member = store.graph.getNode(id);
      if (member?.assetClass === "nav") visit(id);
      else if (member) {
        const admission = admitDerivedNode(context, member);
        if (admission.allowed) members.push(admission.hit);
      }
    }
  };
  visited.add(topic.nodeId);
  visit(topic.nodeId);
  return members;
}
