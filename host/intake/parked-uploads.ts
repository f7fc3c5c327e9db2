import { UPLOAD_PENDING_TTL_MS, type CleanEngine } from "#api";
import { releaseBlobs } from "#records";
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
  forgetExpired();
  const uploadId = newId("upload");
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
    staging.release();
  }
}

/** Drops a parked upload with the originals that nothing else uses; false when there is none. */
export function discardUpload(store: SqliteStoreImpl, userId: string, uploadId: string): boolean {
  const staging = takeUpload(store, userId, uploadId);
  if (!staging) return false;
  staging.release();
  releaseBlobs(
    store,
    staging.docs.map(({ uri }) => uri),
  );
  return true;
}

function takeUpload(
  { libraryId }: SqliteStoreImpl,
  userId: string,
  uploadId: string,
): Staging | null {
  forgetExpired();
  const upload = parked.get(uploadId);
  if (upload?.userId !== userId || upload.libraryId !== libraryId) return null;
  parked.delete(uploadId);
  return upload.staging;
}

/** An expired upload leaves its originals where they are. */
function forgetExpired(): void {
  for (const [uploadId, { parkedAt, staging }] of parked) {
    if (Date.now() - parkedAt <= UPLOAD_PENDING_TTL_MS) continue;
    parked.delete(uploadId);
    staging.release();
  }
}
