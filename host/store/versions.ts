import type { MemoryKind } from "#vocabulary";

/** A memory's row as one revision wrote it. */
export type VersionRecord = {
  versionId: string;
  memoryKind: MemoryKind;
  memoryId: string;
  revision: number;
  projection: Record<string, unknown>;
  derivedFromContribs: string[];
  reason: string;
  createdAt: string;
};
