import { readFile } from "node:fs/promises";
import { commitDocs, stageFiles, type CommittedDoc } from "#intake";
import { messages } from "#language";
import { emitIngestJobRecorded } from "#memory";
import type { MemoryToolOutput } from "#memory-tools";
import type { UploadFile } from "#records";
import { shorten } from "#text";
import type { MemoryToolContext } from "../context.ts";
import type { SessionAttachment } from "../session-auth.ts";
import { cardMessages } from "./card-messages.ts";

/** How much of the conversation the model is told beside each file. */
const INGEST_CONTEXT_CAP = 2000;

type Rejection = { filename: string; reason: string };

/** Saves files that were sent with messages. They are read in the background, as one job. */
export async function ingestAttachments(
  context: MemoryToolContext,
  paths: readonly string[],
  note = "",
): Promise<MemoryToolOutput<"ingest_memory">> {
  const { store, userId, session } = context;
  const { attachments, files, rejected } = await readAttachments(context, paths);
  const staging = await stageFiles(store, files);
  rejected.push(...staging.rejected);
  try {
    const conversation = session?.ingestContext?.().trim();
    const { job, accepted, duplicates, runIds } = await commitDocs(
      store,
      userId,
      staging.docs,
      rejected.length,
      {
        ingestVia: "mcp",
        engine: session?.cleanEngine?.(),
        context: conversation && shorten(conversation, INGEST_CONTEXT_CAP, "…"),
        originSessionId: session?.sessionId,
      },
    );
    const { jobId } = job;
    if (session) {
      const saved = [...accepted, ...duplicates];
      emitIngestJobRecorded({
        sessionId: session.sessionId,
        jobId,
        title: cardTitle(attachments),
        sources: accepted.map(reference),
        duplicates: duplicates.map(reference),
        rejected,
        note,
        attachments: attachments.map(({ attachmentId, name, mime, size, kind }, index) => {
          const sourceIds = saved.filter((doc) => doc.fileIndex === index).map(sourceIdOf);
          return { attachmentId, name, mime, size, kind, sourceIds };
        }),
      });
    }
    return {
      status: "queued",
      jobId,
      accepted: accepted.map((doc) => ({ ...named(doc), runId: runIds.get(doc.sourceId) ?? "" })),
      duplicates: duplicates.map(named),
      rejected,
    };
  } finally {
    staging.release(store);
  }
}

/** The files themselves, each once, and why the others can't be had. */
async function readAttachments({ session }: MemoryToolContext, paths: readonly string[]) {
  const texts = messages(cardMessages);
  const attachments: SessionAttachment[] = [];
  const files: UploadFile[] = [];
  const rejected: Rejection[] = [];
  const met = new Set<string>();
  for (const path of paths) {
    const attachment = session?.resolveAttachment?.(path);
    if (!attachment) {
      rejected.push({ filename: path, reason: session ? texts.notAttachment : texts.noSession });
      continue;
    }
    const { attachmentId, name, mime } = attachment;
    if (met.has(attachmentId)) continue;
    met.add(attachmentId);
    try {
      files.push({ name, mime, bytes: await readFile(attachment.path) });
      attachments.push(attachment);
    } catch {
      rejected.push({ filename: name, reason: texts.attachmentGone });
    }
  }
  return { attachments, files, rejected };
}

function cardTitle(attachments: readonly SessionAttachment[]): string {
  const texts = messages(cardMessages);
  const [first, ...others] = attachments;
  return first && others.length === 0
    ? texts.saveOne(first.name)
    : texts.saveMany(attachments.length);
}

function sourceIdOf({ sourceId }: CommittedDoc): string {
  return sourceId;
}

function reference({ sourceId, title }: CommittedDoc) {
  return { sourceId, title };
}

function named({ sourceId, title, filename }: CommittedDoc) {
  return { sourceId, title, filename: filename || title };
}
