/** What the user has typed for a tag, or null for one that is to be deleted. Other tags are unchanged. */
export type TagEdits = ReadonlyMap<string, string | null>;

export const visibleTags = (tags: readonly string[], edits: TagEdits): string[] =>
  tags.filter((tag) => edits.get(tag) !== null);

/** A tag whose field was emptied keeps its name. */
const editedTags = (tags: readonly string[], edits: TagEdits): string[] =>
  visibleTags(tags, edits).map((tag) => edits.get(tag)?.trim() || tag);

/** The list that Enter saves: renames and deletions stay pending. Null when the new tag exists already. */
export function tagsAfterEnter(tags: readonly string[], edits: TagEdits, added: string) {
  const exists = tags.includes(added) || editedTags(tags, edits).includes(added);
  return exists ? null : [...tags, added];
}

/** The list that Done saves; `added` may be empty. Null when the new tag exists already. */
export function tagsAfterDone(tags: readonly string[], edits: TagEdits, added: string) {
  const edited = editedTags(tags, edits);
  return edited.includes(added) ? null : [...new Set(added ? [...edited, added] : edited)];
}
