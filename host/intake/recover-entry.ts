import { existsSync } from "node:fs";
import { basename } from "node:path";
import { archiveNameOf } from "#api";
import { messages } from "#language";
import {
  blobPath,
  isTextPartial,
  mimeOf,
  parseUpload,
  pipelineMessages,
  sessionOf,
  stemOf,
  type ParsedDoc,
} from "#records";
import type { SourceRecord, SqliteStoreImpl } from "#store";
import type { EntryInput, IngestQueueEntry } from "./queue-entry.ts";

/** All of an entry but the run that it is given to. */
export type RecoveredEntry = Omit<IngestQueueEntry, "runId">;

/**
 * What can be read again of a stored record, or null. The text itself is only built when the record's
 * turn comes. Pass one reader for a whole batch: then an archive is parsed once for all its records.
 */
export function recoverEntry(
  store: SqliteStoreImpl,
  source: SourceRecord,
  readerOf: OriginalReaders = originalReaders(),
): RecoveredEntry | null {
  const { sourceId, originalFilename: filename, uri, mediaType } = source;
  const title = source.userTitle || source.generatedTitle || (filename && stemOf(filename));
  const entry = {
    sourceId,
    title: title || messages(pipelineMessages).record,
    ...(filename && { filename }),
  };
  const hasWholeText = !isTextPartial(source) && hasChunks(store, sourceId);
  const loadStored = async () => ({ content: hasWholeText ? storedText(store, sourceId) : "" });

  // A meeting's text is the delivered transcript; its original is in another form.
  if (store.plovik.get(sourceId)) {
    return hasWholeText ? { ...entry, load: loadStored } : null;
  }
  const cursor = sessionOf(source)?.pending?.cursor;
  if (cursor !== undefined && hasChunks(store, sourceId, cursor)) {
    return { ...entry, session: { cursor } };
  }
  if (uri && (mediaType === "audio" || mediaType === "image")) {
    const original = { uri, mime: source.mime ?? mimeOf(filename ?? uri) };
    if (mediaType === "image") return { ...entry, image: original };
    return { ...entry, audio: { ...original, headerTitle: headerTitleOf(store, sourceId) } };
  }
  if (uri && existsSync(blobPath(uri))) {
    const read = readerOf(uri, archiveNameOf(filename || basename(uri)), source.mime ?? "");
    const load = async () => (await originalText(read, filename)) ?? loadStored();
    return { ...entry, load };
  }
  return hasWholeText ? { ...entry, load: loadStored } : null;
}

function hasChunks(store: SqliteStoreImpl, sourceId: string, from = 0): boolean {
  return store.chunks.listBySource(sourceId, { after: from - 1, limit: 1 }).length > 0;
}

/** Chunks follow each other without a gap, so together they are the text again. */
function storedText(store: SqliteStoreImpl, sourceId: string): string {
  const chunks = store.chunks.listBySource(sourceId);
  return chunks.map(({ content }) => content).join("");
}

/** The title under which a recording was transcribed: with another one, its text would change. */
function headerTitleOf(store: SqliteStoreImpl, sourceId: string): string | undefined {
  const [first] = store.chunks.listBySource(sourceId, { limit: 1 });
  return first && /^会话「(.*)」$/.exec(first.content.trim())?.[1];
}

async function originalText(
  read: OriginalReader,
  filename: string | null,
): Promise<EntryInput | null> {
  const docs = await read();
  const doc = docs.length > 1 ? docs.find((one) => one.filename === filename) : docs[0];
  return doc ? { content: doc.text, extractView: doc.extractView } : null;
}

/** The documents in an original; none when it can't be read any more. */
type OriginalReader = () => Promise<ParsedDoc[]>;
export type OriginalReaders = (uri: string, name: string, mime: string) => OriginalReader;

/** Gives the records that share an original one reader, which does its work once. */
export function originalReaders(): OriginalReaders {
  const readers = new Map<string, OriginalReader>();
  return (uri, name, mime) => {
    const key = JSON.stringify([uri, name]);
    const reader = readers.get(key) ?? originalReader(uri, name, mime);
    readers.set(key, reader);
    return reader;
  };
}

/**
 * A function of its own, so that its closure frees the documents with the last entry that reads them, not
 * with the batch.
 */
function originalReader(uri: string, name: string, mime: string): OriginalReader {
  let docs: Promise<ParsedDoc[]> | undefined;
  const parse = async () => {
    const result = await parseUpload({ name, mime, path: blobPath(uri) });
    return result.ok ? result.docs : [];
  };
  return () => (docs ??= parse());
}
