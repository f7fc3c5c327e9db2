import { asItemId, type ItemId, type RpcParams } from "#harness";
import { defineMessages, messages } from "#language";
import type { LiveSession } from "./live-session.ts";
import { append } from "./log-writer.ts";
import { titleFromUploads } from "./titles.ts";

export type IngestCard = Omit<RpcParams<"session/ingest">, "sessionId">;

/** Files that an agent queued for the memory. */
export interface AttachmentIngestNotice extends Omit<IngestCard, "origin" | "attachments"> {
  sessionId: string;
  attachments: Omit<IngestCard["attachments"][number], "path">[];
}

/** A text that an agent saved into the memory; "waiting" for a model to read it. */
export interface MemoryIngestNotice {
  sessionId: string;
  sourceId: string;
  title: string;
  status: "waiting" | "done";
}

const text = defineMessages(
  { waiting: "已收下,配置模型后自动整理" },
  { waiting: "Received. It will be processed once a model is set up." },
);

/** Adds a card of what was taken into memory; no model reads it. */
export function recordIngest(live: LiveSession, card: IngestCard): ItemId {
  const itemId = asItemId(live.sessions.newId());
  append(live, [{ type: "ingest/recorded", runId: null, itemId, ...card }]);
  if (card.origin === "upload") titleFromUploads(live);
  return itemId;
}

export const attachmentCard = (notice: AttachmentIngestNotice): IngestCard => ({
  ...notice,
  origin: "upload",
  attachments: notice.attachments.map((file) => ({ ...file, path: null })),
});

export const memoryCard = ({ sourceId, title, status }: MemoryIngestNotice): IngestCard => ({
  origin: "session",
  title,
  jobId: null,
  sources: [{ sourceId, title }],
  duplicates: [],
  rejected: [],
  note: status === "waiting" ? messages(text).waiting : null,
  attachments: [],
});
