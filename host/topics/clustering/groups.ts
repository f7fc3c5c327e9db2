import { cosineSimilarity } from "#recall";
import { type SemanticMember } from "../semantic-members.ts";
import { MOST_NEAR, SignBuckets } from "./sign-buckets.ts";
import { memberKey } from "../member-refs.ts";

type Groupable = Pick<SemanticMember, "ref" | "scopeKey">;

export type SemanticGroup<Member = SemanticMember> = {
  /** In the order in which they joined. */
  members: Member[];
  /** The mean of the members' vectors. */
  centroid: Float64Array;
  /** The smallest similarity of a member to the final centroid. */
  minCosine: number;
  /** The old topic that some of the members belong to. */
  ownerId: string | undefined;
};

/**
 * Puts each member into the group whose centre is most like it, or into a new one when none is alike enough.
 * Members of different scopes or of different old topics (`owners`) never meet. Both maps go by member key.
 */
export function groupsOf<Member extends Groupable>(
  members: readonly Member[],
  vectors: ReadonlyMap<string, ArrayLike<number>>,
  threshold: number,
  owners: ReadonlyMap<string, string>,
): SemanticGroup<Member>[] {
  /** With the centroid's squared length, which every comparison needs. */
  type Growing = SemanticGroup<Member> & { scopeKey: string; squares: number };
  const groups: Growing[] = [];
  const buckets = new SignBuckets<Growing>();
  const vectorOf = ({ ref }: Member) => vectors.get(memberKey(ref))!;

  for (const member of members) {
    const { scopeKey } = member;
    const vector = new Float64Array(vectorOf(member));
    const squares = dot(vector, vector);
    const ownerId = owners.get(memberKey(member.ref));
    let best: Growing | undefined;
    let bestScore = threshold;
    for (const group of groups.length <= MOST_NEAR ? groups : buckets.near(vector)) {
      if (group.scopeKey !== scopeKey) continue;
      if (ownerId && group.ownerId && group.ownerId !== ownerId) continue;
      const score = dot(vector, group.centroid) / Math.sqrt(squares * group.squares);
      if (score >= bestScore) [best, bestScore] = [group, score];
    }
    if (best) {
      const { centroid } = best;
      const count = best.members.push(member);
      for (let at = 0; at < centroid.length; at++) {
        centroid[at] = (centroid[at]! * (count - 1) + vector[at]!) / count;
      }
      best.squares = dot(centroid, centroid);
      best.ownerId ??= ownerId;
    } else {
      best = { members: [member], centroid: vector, minCosine: 1, ownerId, scopeKey, squares };
      groups.push(best);
    }
    buckets.put(best, best.centroid);
  }

  for (const group of groups.filter(({ members }) => members.length > 1)) {
    for (const member of group.members) {
      const cosine = cosineSimilarity(vectorOf(member), group.centroid);
      group.minCosine = Math.min(group.minCosine, cosine);
    }
  }
  return groups;
}

function dot(a: Float64Array, b: Float64Array): number {
  let sum = 0;
  for (let at = 0; at < a.length; at++) sum += a[at]! * b[at]!;
  return sum;
}
