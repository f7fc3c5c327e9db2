import { sourceTitleOf } from "#access";
import { enqueueRun, runEntry } from "#intake";
import { messages } from "#language";
import { emitIngestRecorded } from "#memory";
import type { MemoryToolOutput } from "#memory-tools";
import { contentHashOf } from "#records";
import type { MemoryToolContext } from "../context.ts";
import type { ResolvedUserText, SessionAuth } from "../session-auth.ts";
import { cardMessages } from "./card-messages.ts";
import { storeMemoryText, type TextPlace } from "./store-text.ts";

export type TextToSave = {
  text: string;
  title?: string | undefined;
  claimedOrigin?: "user" | "model" | undefined;
  /** Where the text stands in the user's message that the model pointed at. */
  original?: ResolvedUserText;
};

/** Of a text: only files are queued. */
type SaveResult = Exclude<MemoryToolOutput<"ingest_memory">, { status: "queued" }>;

/** Saves a text as a record and reads it at once; the answer comes when that is done. */
export async function ingestText(
  context: MemoryToolContext,
  { text, title: claimedTitle, claimedOrigin, original }: TextToSave,
): Promise<SaveResult> {
  const { store, userId, session } = context;
  if (!text.trim()) throw new Error("ingest_memory:没有可保存的文字");
  // The name of a file that came with the message is no title for what was written in it.
  const claimed = claimedTitle?.trim() || undefined;
  const title = claimed && session?.resolveAttachment?.(claimed) ? undefined : claimed;
  const sourceHash = await contentHashOf(text);
  const existing = store.sources.findDuplicate(title ?? null, sourceHash);
  if (existing?.pipelineStats.extractedAt) {
    return {
      status: "duplicate",
      sourceId: existing.sourceId,
      title: sourceTitleOf(existing),
    };
  }

  const ingestOrigin = original ? placeOf(original) : originOf(text, session);
  const { origin } = ingestOrigin;
  const provenance = { ingestOrigin, claimedOrigin: claimedOrigin ?? null };
  const textOrigin = origin === "model_authored" ? "model_authored" : "verbatim";
  const saved = { text, title, sourceHash, existing, provenance, textOrigin } as const;
  const sourceId = await storeMemoryText(context, saved);
  const engine = session?.cleanEngine?.();
  const { runId, status } = await enqueueRun(store, { sourceId, kind: "full", engine });

  const texts = messages(cardMessages);
  const tell = (status: "waiting" | "done") => {
    if (!session) return;
    const card = { sessionId: session.sessionId, sourceId, runId, title: title ?? texts.noted };
    emitIngestRecorded({ ...card, status, origin });
  };
  const outcome =
    status === "waiting"
      ? { ok: "held" as const }
      : await runEntry(store, userId, {
          sourceId,
          runId,
          title: title ?? texts.record,
          filename: title,
          content: text,
        });
  if (outcome.ok === false) return { status: "failed", sourceId, runId, error: outcome.error };
  if (outcome.ok === "held") {
    tell("waiting");
    return { status: "waiting", sourceId, runId, origin };
  }
  tell("done");
  return { status: "done", sourceId, runId, origin, ...outcome.tally };
}

function placeOf({ messageId, span }: Pick<ResolvedUserText, "messageId" | "span">): TextPlace {
  return { origin: "user_sent", messageId, span };
}

/** Whether the user wrote the text, by what stands in the session; the model's word doesn't count. */
function originOf(text: string, session: SessionAuth | null): TextPlace {
  const [place, ...others] = session?.findUserText(text) ?? [];
  if (!place) return { origin: "model_authored" };
  return others.length > 0 ? { origin: "user_sent_ambiguous" } : placeOf(place);
}
