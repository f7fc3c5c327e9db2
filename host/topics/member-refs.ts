import type { MemberRef } from "#access";

export function memberKey({ kind, id }: MemberRef): string {
  return `${kind}:${id}`;
}

export function byMemberKey(a: { ref: MemberRef }, b: { ref: MemberRef }): number {
  return memberKey(a.ref) < memberKey(b.ref) ? -1 : 1;
}

export function nodeRef(id: string): MemberRef {
  return { kind: "node", id };
}

/** The ids of the nodes among the members, or of the events. */
export function idsOf(refs: readonly MemberRef[], kind: MemberRef["kind"] = "node"): string[] {
  return refs.filter((ref) => ref.kind === kind).map(({ id }) => id);
}
