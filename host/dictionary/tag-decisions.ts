import type { TagDecision } from "#model-results";
import type { SqliteStoreImpl, TagUsage } from "#store";
import { normalizeName } from "#text";

/** Renames and merges tags of the batch, one decision after the other; no tag is created. */
export function applyTagDecisions(
  store: SqliteStoreImpl,
  batch: readonly TagUsage[],
  decisions: readonly TagDecision[],
): { tagsRenamed: number; tagsMerged: number } {
  const counts = { tagsRenamed: 0, tagsMerged: 0 };
  for (const { tag: name, action, into = "" } of decisions) {
    const wanted = into.trim();
    const known = tagCalled(batch, name);
    if (action === "keep" || !wanted || !known) continue;
    const tags = store.tags.list();
    const tag = tags.find(({ tagId }) => tagId === known.tagId);
    if (!tag) continue;
    const target = tagCalled(tags, wanted);
    if (target && target.tagId !== tag.tagId) {
      store.tags.mergeInto(tag.tagId, target.tagId);
      counts.tagsMerged++;
    } else if (action === "rename" && tag.name !== wanted) {
      store.tags.rename(tag.tagId, wanted);
      counts.tagsRenamed++;
    }
  }
  return counts;
}

/** Models don't always keep to a tag's spelling, but several spellings may stand side by side. */
function tagCalled<T extends { name: string }>(tags: readonly T[], name: string): T | undefined {
  const form = normalizeName(name);
  return (
    tags.find((tag) => tag.name === name) ?? tags.find((tag) => normalizeName(tag.name) === form)
  );
}
