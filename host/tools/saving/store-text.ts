import { stageContent } from "#extraction";
import { createSource } from "#records";
import { newId, type SourceRecord } from "#store";
import type { MemoryOrigin, TextOrigin } from "#vocabulary";
import type { MemoryToolContext } from "../context.ts";

/** Who wrote the text, and where in a user message it stands. */
export type TextPlace = {
  origin: MemoryOrigin;
  messageId?: string;
  span?: [start: number, end: number];
};

/** Where a saved text comes from, as its record keeps it. */
type Provenance = {
  ingestOrigin: TextPlace | { origin: "external_client" };
  claimedOrigin?: "user" | "model" | null;
  externalClient?: string;
  externalClientId?: string;
};

export type MemoryText = {
  text: string;
  title: string | undefined;
  /** By which the text is recognised when it comes again. */
  sourceHash: string;
  /** The record that the same text has already, if it was never read to the end. */
  existing: SourceRecord | null;
  provenance: Provenance;
  textOrigin: TextOrigin;
};

/** Makes a record of a text and returns its id. Chunks that the same text has already stay. */
export async function storeMemoryText(
  { store, session }: MemoryToolContext,
  { text, title, sourceHash, existing, provenance, textOrigin }: MemoryText,
): Promise<string> {
  const sourceId = store.transaction(() => {
    const sourceId =
      existing?.sourceId ??
      createSource(store, {
        kind: "mcp",
        filename: title,
        contentHash: sourceHash,
        originSessionId: session?.sessionId,
      });
    const stats = store.sources.get(sourceId)?.pipelineStats;
    store.sources.update(sourceId, { pipelineStats: { ...stats, ...provenance } });
    return sourceId;
  });
  await stageContent(store, sourceId, newId("mcp"), text, textOrigin);
  return sourceId;
}
