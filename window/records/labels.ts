import { archiveNameOf, type SourceListItem } from "#api";
import { i18n } from "#window/lib";

type Kind = Pick<SourceListItem, "mediaType" | "ingestVia">;

/** "pending": the record has words for the user to confirm, however far it is read. */
export type SourceStatus = SourceListItem["extractStatus"] | "pending";

export const sourceStatus = (
  record: Pick<SourceListItem, "extractStatus" | "pendingDictionaryCount">,
): SourceStatus => (record.pendingDictionaryCount > 0 ? "pending" : record.extractStatus);

/** What an agent saved during a chat counts as a conversation too. */
export const isConversationSource = ({ mediaType, ingestVia }: Kind): boolean =>
  mediaType === "conversation" || ingestVia === "mcp";

export function sourceKindLabel(record: Kind): string {
  const { mediaType, ingestVia } = record;
  if (isConversationSource(record)) return i18n.t("sidebar:sourceList.kind.conversation");
  if (ingestVia === "api" || ingestVia === "pull") return "API";
  const kind = mediaType === "audio" || mediaType === "image" ? mediaType : "file";
  return i18n.t(`sidebar:sourceList.kind.${kind}`);
}

/** What a record is called among files: by its file, or by its title when it has no file of its own. */
export function fileLabelOf({
  originalFilename: name,
  title,
}: {
  originalFilename: string | null;
  title: string;
}): string {
  return name && archiveNameOf(name) === name ? name : title;
}
