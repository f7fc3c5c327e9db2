import { sourceAttributionKey } from "#publishing";
import type { ContributionRecord, SettingKey, SqliteStoreImpl } from "#store";
import { isOpinionKind } from "#vocabulary";

/** The setting that tells whose views a statement's speaker holds; null when the record doesn't name the speaker. */
export function speakerKeyOf({ sourceId, assertion }: ContributionRecord): SettingKey | null {
  return sourceId === null ? null : sourceAttributionKey(sourceId, assertion);
}

/**
 * All settings for the speaker of a statement. Who has signed a letter is also the author of its passages, which
 * bear no name, unless the record has the letters of others too.
 */
export function speakerKeysOf(
  store: SqliteStoreImpl,
  statement: ContributionRecord,
): ReadonlySet<SettingKey> {
  const own = speakerKeyOf(statement);
  if (!own) return new Set();
  const author = sourceAttributionKey(statement.sourceId!, { assertedName: "author" })!;
  return new Set(isOnlyAuthor(store, statement, own) ? [own, author] : [own]);
}

function isOnlyAuthor(
  store: SqliteStoreImpl,
  { sourceId, assertion }: ContributionRecord,
  own: SettingKey,
): boolean {
  if (assertion.assertedBy !== "author") return false;
  const views = store.contributions
    .listBySource(sourceId!, ["active", "provisional"])
    .filter(
      ({ assertion: said }) => said.assertedBy === "author" && isOpinionKind(said.kind ?? ""),
    );
  const isOwn = (view: ContributionRecord) => speakerKeyOf(view) === own;
  const answers = new Set(views.filter(isOwn).map(answerOf));
  // Further on in a diary a model no longer knows its writer's name. Where it has just given one, no name means
  // somebody else.
  return views.every(
    (view) => isOwn(view) || (!view.assertion.assertedName && !answers.has(answerOf(view))),
  );
}

/** Which answer of a model a statement stands in. */
function answerOf({ runId, windowIdx }: ContributionRecord): string {
  return `${runId} ${windowIdx}`;
}
