import { messages } from "#language";
import { newId, nowIso, type SqliteStoreImpl } from "#store";
import { managementContext, ManagementRefusal, type ManagementInput } from "../management.ts";
import { managingMessages } from "../texts.ts";
import { decideMerge } from "./decide-merge.ts";

export type JoinInput = ManagementInput & {
  keepId: string;
  /** What is the same person or thing; each becomes part of the kept one. */
  otherIds: readonly string[];
  reason?: string | undefined;
};

/** Joins entities of which the user says that they are one, whatever was decided about the pairs before. */
export function joinEntities(
  store: SqliteStoreImpl,
  input: JoinInput,
): { result: { applied: boolean; keptId: string; joined: number } } {
  const management = managementContext(input);
  const { keepId, reason } = input;
  const otherIds = new Set(input.otherIds.filter((id) => id !== keepId));
  return store.transaction(() => {
    const nodes = [keepId, ...otherIds].map((id) => store.graph.getNode(id));
    const areThere = nodes.every(
      (node) => node?.assetClass === "entity" && node.visibility !== "hidden",
    );
    if (!areThere) throw new ManagementRefusal(messages(managingMessages).joinMissing);
    const { kind } = nodes[0]!;
    for (const otherId of otherIds) {
      const pair = { aId: keepId, bId: otherId, kind, reason: "same_name" } as const;
      const candidate = { ...pair, candidateId: newId("merge"), createdAt: nowIso() };
      const candidateId = store.merges.reopen(candidate);
      decideMerge(store, candidateId, "confirmed", keepId, { management, reason });
    }
    return { result: { applied: otherIds.size > 0, keptId: keepId, joined: otherIds.size } };
  });
}
