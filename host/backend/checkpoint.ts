import { createHash } from "node:crypto";
import { z } from "zod";
import { UploadTarget } from "#api";
import type { HostTexts } from "#catalogue";
import type { TranscriptionState } from "#records";

/** How far the transcription of a recording has come; it lies beside the recording. */
const Checkpoint = z.object({
  version: z.literal(1),
  owner: z.string().regex(/^[0-9a-f]{64}$/),
  /** The backend's task. */
  id: z.string(),
  /** The last step that finished. */
  stage: z.enum(["created", "uploaded", "submitted"]),
  upload: UploadTarget,
  /** When the upload target expires, in milliseconds since the epoch. */
  expiresAt: z.number(),
});
export type Checkpoint = z.infer<typeof Checkpoint>;

/** A task belongs to one backend and one access key. They are hashed, so that the checkpoint doesn't reveal the key. */
export function transcriptionOwner(baseUrl: string, key: string): string {
  return createHash("sha256").update(`${baseUrl}\0${key}`).digest("hex");
}

/** The owner's checkpoint, or null when there is none. A damaged or foreign one throws, and stays. */
export async function readTranscriptionCheckpoint(
  state: TranscriptionState,
  owner: string,
  t: HostTexts,
): Promise<Checkpoint | null> {
  const stored = await state.read().catch(() => "unreadable");
  if (stored === null) return null;
  const checkpoint = Checkpoint.safeParse(stored).data;
  if (!checkpoint) throw new Error(t("transcribe.checkpointUnreadable"));
  if (checkpoint.owner !== owner) throw new Error(t("transcribe.checkpointKeyMismatch"));
  return checkpoint;
}
