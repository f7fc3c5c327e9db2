import type { ChunkHit } from "#memory-tools";
import type { ChunkRecord, SourceRecord } from "#store";
import type { RunStatus } from "#vocabulary";
import { refused, type HitAdmission } from "./admission.ts";
import type { HitContext } from "./context.ts";
import { withheldText } from "./restricted-chunks.ts";
import { sourceTitleOf } from "./sensitive.ts";

/** A passage as this reader may see it; `extractStatus` is that of its source's latest run. */
export function buildChunkHit(
  context: HitContext,
  chunk: ChunkRecord,
  source: SourceRecord | null,
  extractStatus: RunStatus | null,
): HitAdmission<ChunkHit> {
  const { chunkId, sourceId, content, contentVersion, speakerRole, textOrigin } = chunk;
  const isFromSession = context.sessionSourceIds.has(sourceId ?? "");
  if (isFromSession && !context.includeCurrentSession) return refused("current_session");
  if (withheldText(context, chunk)) return refused("restricted_span");
  const tags = [
    extractStatus !== "done" && "原始资料,未整理",
    speakerRole === "assistant" && "助手当时说",
    textOrigin === "model_authored" && "模型撰写",
  ];
  const hit: ChunkHit = {
    type: "chunk",
    id: chunkId,
    memoryRevision: context.revision,
    provisional: false,
    text: content,
    chunkId,
    sourceId,
    sourceTitle: sourceTitleOf(source),
    contentVersion,
    speakerRole,
    textOrigin,
    sourceExtractStatus: extractStatus,
  };
  return { allowed: true, hit, tags: tags.filter((tag) => tag !== false), visibleText: content };
}
