import type { AssetChange } from "./asset-change.ts";
import type { DictionaryDraft, EdgeChange, MemoryEventChange } from "./asset-result.ts";

/** Gives the id that stands for a reference now; references it does not know stay as they are. */
export type Rename = (ref: string) => string;

export const renameBy =
  (ids: ReadonlyMap<string, string>): Rename =>
  (ref) =>
    ids.get(ref) ?? ref;

// A reference that is absent stays absent, so that no field appears that the model left out.
function renameFields<T extends object>(item: T, fields: (keyof T)[], rename: Rename): T {
  const renamed = { ...item };
  for (const field of fields) {
    const ref = item[field];
    if (typeof ref === "string") renamed[field] = rename(ref) as T[keyof T];
  }
  return renamed;
}

export const distinct = (values: readonly string[]): string[] => [...new Set(values)];

export function renameInAsset(asset: AssetChange, rename: Rename): AssetChange {
  return {
    ...renameFields(
      asset,
      ["assertedRef", "anchorRef", "supersedesRef", "existingAssetRef"],
      rename,
    ),
    aboutRefs: distinct((asset.aboutRefs ?? []).map(rename)),
    eventRefs: asset.eventRefs ?? [],
  };
}

export function renameInEdge(edge: EdgeChange, rename: Rename): EdgeChange {
  return renameFields(edge, ["from", "to"], rename);
}

export function renameInEvent(event: MemoryEventChange, rename: Rename): MemoryEventChange {
  return {
    ...renameFields(event, ["subjectRef", "projectRef", "ownerRef", "entityRef"], rename),
    participants: distinct(event.participants.map(rename)),
  };
}

export function renameInDraft(draft: DictionaryDraft, rename: Rename): DictionaryDraft {
  return {
    ...renameFields(draft, ["targetRef"], rename),
    candidates: draft.candidates.map((choice) => renameFields(choice, ["targetRef"], rename)),
  };
}
