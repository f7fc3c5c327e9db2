import { UPLOAD_PENDING_TTL_MS, type CleanEngine } from "#api";
import { newId, type SqliteStoreImpl } from "#store";
import { commitDocs, type CommitResult } from "./commit-docs.ts";
import type { Staging } from "./stage-files.ts";

type ParkedUpload = { libraryId: string; userId: string; parkedAt: number; staging: Staging };

const parked = new Map<string, ParkedUpload>();

/**
 * Keeps staged files until the user commits or discards them in the same library, for ten minutes;
 * returns the upload's id.
 */
export function parkUpload(store: SqliteStoreImpl, userId: string, staging: Staging): string {
  dropStaleUploads(store);
  const uploadId = newId("upload");
  const expiry = setTimeout(() => {
    forgetClosing();
    dropStaleUploads(store);
  }, UPLOAD_PENDING_TTL_MS + 1).unref();
  const forgetClosing = store.onClose(() => clearTimeout(expiry));
  parked.set(uploadId, { libraryId: store.libraryId, userId, parkedAt: Date.now(), staging });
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

function takeUpload(store: SqliteStoreImpl, userId: string, uploadId: string): Staging | null {
  dropStaleUploads(store);
  const upload = parked.get(uploadId);
  if (upload?.userId !== userId || upload.libraryId !== store.libraryId) return null;
  parked.delete(uploadId);
  return upload.staging;
}

/**
 * Drops the uploads that have expired or that a wipe has overtaken. Of another library's upload the
 * originals go when that library opens again.
 */
export function dropStaleUploads(store: SqliteStoreImpl): void {
  const generation = store.admin.generation();
  for (const [uploadId, { libraryId, parkedAt, staging }] of parked) {
    const isWiped = libraryId === store.libraryId && staging.generation !== generation;
    if (!isWiped && Date.now() - parkedAt <= UPLOAD_PENDING_TTL_MS) continue;
    parked.delete(uploadId);
    staging.release(store);
  }
}
