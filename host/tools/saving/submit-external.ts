import { enqueueRun, startJob } from "#intake";
import { messages } from "#language";
import { contentHashOf } from "#records";
import type { MemoryToolContext } from "../context.ts";
import { ToolDeniedError } from "../denied.ts";
import { cardMessages } from "./card-messages.ts";
import { storeMemoryText } from "./store-text.ts";

export type ExternalSubmission =
  | { status: "duplicate"; sourceId: string }
  | { status: "queued" | "waiting"; sourceId: string; runId: string };

/** Takes a text from a tool outside the program. It is read in the background. */
export async function submitExternalMemory(
  { text, title }: { text: string; title?: string | undefined },
  context: MemoryToolContext,
): Promise<ExternalSubmission> {
  const { store, userId, external } = context;
  if (!external?.scopes.includes("memory.write")) {
    const message = "External ingestion is not authorized.";
    throw new ToolDeniedError("ingest_memory", "scope", message);
  }
  if (!text.trim()) throw new Error("Empty submission");

  // Each connection has its own duplicates: none learns what another one has saved.
  const sourceHash = `external:${external.clientId}:${await contentHashOf(text)}`;
  const existing = store.sources.findDuplicate(title ?? null, sourceHash);
  if (existing && (existing.pipelineStats.extractedAt || store.runs.latestRun(existing.sourceId))) {
    return { status: "duplicate", sourceId: existing.sourceId };
  }
  const sourceId = await storeMemoryText(context, {
    text,
    title,
    sourceHash,
    existing,
    provenance: {
      externalClient: external.client,
      externalClientId: external.clientId,
      ingestOrigin: { origin: "external_client" },
    },
    textOrigin: "model_authored",
  });
  const { runId, status } = await enqueueRun(store, { sourceId, kind: "full" });
  if (status === "waiting") return { status, sourceId, runId };
  const name = title ?? messages(cardMessages).record;
  startJob(store, userId, [{ sourceId, runId, title: name, filename: title, content: text }], 0, 0);
  return { status: "queued", sourceId, runId };
}
