import type { SubjectKind } from "#vocabulary";
import type { Memory } from "../memory.ts";

type MemoryId = Pick<Memory, "kind" | "id">;

/** What a memory becomes. */
export type Target = MemoryId & {
  targetClass: "knowledge" | "cognition" | "event";
  targetKind: string;
  subjectKind: SubjectKind;
  subjectId: string | null;
};

/** The reclassification behind a contribution. */
export type ReclassificationAudit = { from: MemoryId; to: MemoryId; snapshotId: string };
