import { config } from "#configuration";
import { anchorKeyOf } from "#memory";
import { type ChunkRecord, newId, nowIso, type SourceRecord, type SqliteStoreImpl } from "#store";
import type { SpeakerRole, TextOrigin } from "#vocabulary";
import { CHUNK_UNITS, chunkStructured, type ChunkUnit, type StructuredChunk } from "./chunking.ts";
import { speakerRoleOf } from "./speakers.ts";

/** A stored chunk as extraction reads it. */
export type PersistedChunk = {
  chunkId: string;
  ordinal: number;
  content: string;
  start: number;
  end: number;
  unit: ChunkUnit;
  path: string[];
  speakerRole: SpeakerRole;
  contentVersion: number;
};

export type PersistOptions = {
  /** "append" adds to the current content version, "replace" begins the next one. */
  mode?: "append" | "replace";
  textOrigin?: TextOrigin | undefined;
  /** The first ordinal, when it must be higher than the one that follows from the stored chunks. */
  ordinalBase?: number | undefined;
  /** The item ids of the conversation's turns, in the order in which they stand in the text. */
  turnIds?: string[] | undefined;
};

/** Cuts a text and stores it with its source; a blank text changes nothing. */
export function persistChunks(
  store: SqliteStoreImpl,
  sourceId: string,
  uploadId: string,
  text: string,
  options: PersistOptions = {},
): PersistedChunk[] {
  const source = store.sources.get(sourceId);
  if (!source) throw new Error(`persistChunks: 来源不存在 ${sourceId}`);
  const softLimit = config.KESTRILON_CHUNK_SOFT_LIMIT;
  const pieces = chunkStructured(text, source.docFormat, { softLimit });
  if (pieces.length === 0) return [];

  return store.transaction(() => {
    let { contentVersion, chunkCount } = source;
    if (options.mode === "replace") {
      retireChunkVersion(store, sourceId, contentVersion);
      contentVersion++;
      chunkCount = 0;
    }
    const records = chunkRecords(source, pieces, {
      uploadId,
      contentVersion,
      base: Math.max(chunkCount, options.ordinalBase ?? 0),
      textOrigin: options.textOrigin ?? textOriginOf(source),
      turnIds: options.turnIds ?? [],
    });
    store.chunks.insertMany(records);
    store.sources.update(sourceId, {
      contentVersion,
      chunkCount: chunkCount + records.length,
      updatedAt: nowIso(),
    });
    return records.map(toPersisted);
  });
}

function textOriginOf(source: SourceRecord): TextOrigin {
  if (source.mediaType === "image") return "image_description";
  return source.docFormat ? "verbatim" : "parsed";
}

type Batch = {
  uploadId: string;
  contentVersion: number;
  base: number;
  textOrigin: TextOrigin;
  turnIds: string[];
};

function chunkRecords(
  source: SourceRecord,
  pieces: StructuredChunk[],
  batch: Batch,
): ChunkRecord[] {
  const { contentVersion, textOrigin, turnIds } = batch;
  const ids = pieces.map(() => newId("chunk"));
  const createdAt = nowIso();
  let said: ReturnType<typeof speakerRoleOf> = { role: "unknown", speaker: null };
  let turns = 0;
  let paragraph = 0;

  return pieces.map((piece, index) => {
    const { start, end, unit, path, continuation } = piece;
    const content = sanitizeForJson(piece.content);
    if (!continuation) {
      said = speakerRoleOf(source.docFormat, unit, content);
      if (unit === "turn") turns++;
    }
    const isSamePath = path.join("/") === pieces[index - 1]?.path.join("/");
    paragraph = isSamePath ? paragraph + 1 : 0;
    const ordinal = batch.base + index;
    const turnId = unit === "turn" ? turnIds[Math.max(0, turns - 1)] : undefined;
    const anchor = {
      start,
      end,
      uploadId: batch.uploadId,
      unit,
      path,
      prev: ids[index - 1] ?? null,
      next: ids[index + 1] ?? null,
      ...(turnId && { turnId }),
      ...(said.speaker && { speaker: said.speaker }),
    };
    return {
      chunkId: ids[index]!,
      sourceId: source.sourceId,
      contentVersion,
      ordinal,
      anchor: { ...anchor, key: anchorKeyOf(anchor, contentVersion, ordinal, paragraph) },
      content,
      textOrigin,
      speakerRole: said.role,
      summary: "",
      keywords: [],
      fingerprint: null,
      createdAt,
    };
  });
}

/**
 * Clears an old content version away: only the chunks that active evidence quotes stay readable,
 * and search finds none of them. Belongs in the transaction that moves the source on.
 */
export function retireChunkVersion(
  store: SqliteStoreImpl,
  sourceId: string,
  version: number,
): void {
  const quoted = new Set(
    store.evidence
      .listBySource(sourceId)
      .filter((evidence) => evidence.status === "active")
      .map((evidence) => evidence.chunkId),
  );
  const kept = store.chunks
    .listBySource(sourceId, { contentVersion: version })
    .filter((chunk) => quoted.has(chunk.chunkId));
  store.chunks.deleteBySource(sourceId, version);
  store.chunks.insertMany(kept);
  for (const chunk of kept) store.chunks.dropFts(chunk.chunkId);
}

/** The stored chunks of a content version, of the current one by default. */
export function loadChunks(
  store: SqliteStoreImpl,
  sourceId: string,
  contentVersion?: number,
): PersistedChunk[] {
  return store.chunks.listBySource(sourceId, { contentVersion }).map(toPersisted);
}

function toPersisted({ anchor, ...chunk }: ChunkRecord): PersistedChunk {
  const { chunkId, ordinal, content, speakerRole, contentVersion } = chunk;
  return {
    chunkId,
    ordinal,
    content,
    start: typeof anchor.start === "number" ? anchor.start : 0,
    end: typeof anchor.end === "number" ? anchor.end : content.length,
    unit: CHUNK_UNITS.find((unit) => unit === anchor.unit) ?? "paragraph",
    path: (anchor.path ?? []).filter((title) => typeof title === "string"),
    speakerRole,
    contentVersion,
  };
}

/** The names of the entities that active evidence finds in these chunks. */
export function entityNamesForChunks(store: SqliteStoreImpl, chunkIds: string[]): string[] {
  const nodeIds = chunkIds
    .flatMap((chunkId) => store.evidence.listByChunk(chunkId))
    .filter((evidence) => evidence.status === "active" && evidence.memoryKind === "node")
    .map((evidence) => evidence.memoryId);
  const nodes = [...store.graph.getNodes([...new Set(nodeIds)]).values()];
  return nodes.filter((node) => node.assetClass === "entity").map((node) => node.name);
}

/** Without what JSON and SQLite's texts can't carry: NUL characters and halves of characters. */
export function sanitizeForJson(text: string): string {
  return text.isWellFormed() && !text.includes("\0")
    ? text
    : text.replace(/[\p{Surrogate}\0]/gu, "");
}
