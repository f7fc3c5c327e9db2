import { useTranslation } from "react-i18next";
import type { Attachment, IngestItem } from "#harness";
import {
  attachmentRef,
  harness,
  sourceRef,
  sourceThumbUrl,
  useLocale,
  useSourceStatus,
} from "#window/lib";
import { useTranscriptContext } from "../transcript/context.ts";
import { AttachmentCards, type AttachmentCard } from "./attachment-cards.tsx";
import { cardState, heldFileState } from "./card-state.ts";

/** The files that went to the agent with a message. */
export function ReferenceAttachments({ attachments }: { attachments: readonly Attachment[] }) {
  useLocale(); // Renders again with the language, for the files' states.
  const { sessionId, savedAttachments, onSaveAttachment, onOpenFile } = useTranscriptContext();
  const recordsOf = ({ id }: Attachment) => savedAttachments.get(id) ?? [];
  const { data: statuses } = useSourceStatus(attachments.flatMap(recordsOf));
  const cards = attachments.map((attachment): AttachmentCard => ({
    ...attachment,
    url: harness.attachmentUrl(sessionId, attachment.id),
    sourceIds: recordsOf(attachment),
    state: heldFileState(recordsOf(attachment), statuses),
    onSave: () => onSaveAttachment(sessionId, attachment),
    onOpen: () => onOpenFile(attachmentRef(sessionId, attachment.id)),
  }));
  return <AttachmentCards cards={cards} />;
}

/** The files that were given to the memory. */
export function IngestAttachments({ item }: { item: IngestItem }) {
  const { attachments, duplicates, rejected } = item;
  const { t } = useTranslation("agent");
  const { sessionId, onOpenFile } = useTranscriptContext();
  const { data: statuses } = useSourceStatus(attachments.flatMap(({ sourceIds }) => sourceIds));
  // Who removes a copy means the copy, and would lose the one record of both.
  const isCopied = (id: string) => duplicates.some(({ sourceId }) => sourceId === id);
  const reasons = new Map(rejected.map(({ filename, reason }) => [filename, reason]));
  const cards = attachments.map((file, index): AttachmentCard => {
    const { name, kind, attachmentId, sourceIds } = file;
    const known = cardState(sourceIds, statuses, reasons.get(name) ?? t("fileCard.notIncluded"));
    // The cleanup card below says the same, and what to do about it.
    const state = known.phase === "undescribed" ? { ...known, text: "" } : known;
    const record = state.phase === "gone" ? undefined : sourceIds[0];
    const ref = record ? sourceRef(record) : attachmentId && attachmentRef(sessionId, attachmentId);
    const thumbnail = record && kind === "image" ? sourceThumbUrl(record) : null;
    const url = attachmentId ? harness.attachmentUrl(sessionId, attachmentId) : thumbnail;
    return {
      ...file,
      id: `${index} ${name}`,
      sourceIds: sourceIds.some(isCopied) ? [] : sourceIds,
      state,
      url,
      onOpen: ref ? () => onOpenFile(ref) : undefined,
    };
  });
  return <AttachmentCards cards={cards} />;
}
