import { UPLOAD_PENDING_TTL_MS, type CleanEngine } from "#api";
import { newId, type SqliteStoreImpl } from "#store";
import { commitDocs, type CommitResult } from "./commit-docs.ts";
import type { Staging } from "./stage-files.ts";

type ParkedUpload = { userId: string; parkedAt: number; staging: Staging; expiry: NodeJS.Timeout };

const parkedIn = new WeakMap<SqliteStoreImpl, Map<string, ParkedUpload>>();

function parkedOf(store: SqliteStoreImpl): Map<string, ParkedUpload> {
  return parkedIn.getOrInsertComputed(store, () => {
    store.onClose(() => dropParkedUploads(store));
    return new Map();
  });
}

/**
 * Keeps staged files until the user commits or discards them in the same library, for ten minutes;
 * returns the upload's id.
 */
export function parkUpload(store: SqliteStoreImpl, userId: string, staging: Staging): string {
  const uploadId = newId("upload");
  const expiry = setTimeout(() => dropStaleUploads(store), UPLOAD_PENDING_TTL_MS + 1).unref();
  parkedOf(store).set(uploadId, { userId, parkedAt: Date.now(), staging, expiry });
  return uploadId;
}

/**
 * Makes records of a parked upload. Null when it is unknown, another user's or library's, expired or
 * already taken.
 */
export async function commitUpload(
  store: SqliteStoreImpl,
  userId: string,
  uploadId: string,
  engine?: CleanEngine | null,
): Promise<(CommitResult & Pick<Staging, "rejected">) | null> {
  const staging = takeUpload(store, userId, uploadId);
  if (!staging) return null;
  const { docs, rejected } = staging;
  try {
    const options = { ingestVia: "upload", engine } as const;
    return { ...(await commitDocs(store, userId, docs, rejected.length, options)), rejected };
  } finally {
    staging.release(store);
  }
}

/** Drops a parked upload with the originals that nothing else uses; false when there is none. */
export function discardUpload(store: SqliteStoreImpl, userId: string, uploadId: string): boolean {
  const staging = takeUpload(store, userId, uploadId);
  if (!staging) return false;
  staging.release(store);
  return true;
}

/** Drops every parked upload of a library. */
function dropParkedUploads(store: SqliteStoreImpl): void {
  for (const uploadId of parkedOf(store).keys()) unpark(store, uploadId).release(store);
}

function takeUpload(store: SqliteStoreImpl, userId: string, uploadId: string): Staging | null {
  dropStaleUploads(store);
  return parkedOf(store).get(uploadId)?.userId === userId ? unpark(store, uploadId) : null;
}

function unpark(store: SqliteStoreImpl, uploadId: string): Staging {
  const { staging, expiry } = parkedOf(store).get(uploadId)!;
  parkedOf(store).delete(uploadId);
  clearTimeout(expiry);
  return staging;
}

/** Drops the uploads that have expired, or that a wipe has overtaken. */
export function dropStaleUploads(store: SqliteStoreImpl): void {
  const generation = store.admin.generation();
  for (const [uploadId, { parkedAt, staging }] of parkedOf(store)) {
    const isStale =
      staging.generation !== generation || Date.now() - parkedAt > UPLOAD_PENDING_TTL_MS;
    if (isStale) unpark(store, uploadId).release(store);
  }
}
