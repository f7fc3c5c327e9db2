import { setImmediate } from "node:timers/promises";
import type { MemberRef } from "#access";
import { nowIso, sha256, type CachedEmbedding, type SqliteStoreImpl } from "#store";
import type { LocalEmbedder } from "./embedder.ts";
import { EMBEDDING_DIMENSIONS, EMBEDDING_MODEL_ID, EMBEDDING_REVISION } from "./model.ts";

/** A node or event whose text is to be compared with others. */
export type MemberText = {
  ref: MemberRef;
  text: string;
  /** Of what the text was made from, and of the rules by which it was chosen. */
  contentVersion: string;
  policyVersion: string;
};

export type MemberVectorOptions = {
  /** Asked after every batch: false ends the work, since the texts are out of date. */
  isCurrent?: () => boolean;
  /** How many of the missing vectors are there now. */
  onBatch?: (done: number, total: number) => void;
  now?: string;
};

const BATCH = 4;

/** How many stored vectors are fetched together. */
const PAGE = 1000;

/** The vectors that the library holds of these members as they are now, by `kind:id`. */
export function cachedMemberVectors(
  store: SqliteStoreImpl,
  members: readonly MemberText[],
): Map<string, Float32Array> {
  const vectors = new Map<string, Float32Array>();
  for (let first = 0; first < members.length; first += PAGE) {
    const keys = members.slice(first, first + PAGE).map((m) => rowWithoutVector(m, "").cacheKey);
    for (const { contentKind, contentId, vector } of store.embeddings.getMany(keys).values()) {
      if (vector.length === EMBEDDING_DIMENSIONS)
        vectors.set(`${contentKind}:${contentId}`, vector);
    }
  }
  return vectors;
}

/** The vector of every member by `kind:id`, from the library or computed and kept there. */
export async function embedSemanticMembers(
  store: SqliteStoreImpl,
  members: readonly MemberText[],
  embedder: Pick<LocalEmbedder, "embed">,
  { isCurrent = () => true, onBatch, now = nowIso() }: MemberVectorOptions = {},
): Promise<Map<string, Float32Array>> {
  const vectors = cachedMemberVectors(store, members);
  const missing = members.filter(({ ref }) => !vectors.has(`${ref.kind}:${ref.id}`));
  for (let done = 0; done < missing.length;) {
    const batch = missing.slice(done, done + BATCH);
    const computed = await embedder.embed(batch.map(({ text }) => text));
    if (!isCurrent()) throw new Error("embedding_input_changed");
    if (computed.length !== batch.length || !computed.every(isUsable)) {
      throw new Error("embedding_invalid_vector");
    }
    store.embeddings.putMany(
      batch.map((member, index) => ({
        ...rowWithoutVector(member, now),
        vector: computed[index]!,
      })),
    );
    for (const [index, member] of batch.entries()) {
      vectors.set(`${member.ref.kind}:${member.ref.id}`, computed[index]!);
    }
    done += batch.length;
    onBatch?.(done, missing.length);
    await setImmediate();
  }
  return vectors;
}

/** The cosine similarity of two vectors: 1 for the same direction, 0 when one of them is all zeros. */
export function cosineSimilarity(a: ArrayLike<number>, b: ArrayLike<number>): number {
  if (a.length === 0 || a.length !== b.length) throw new Error("embedding_dimensions");
  let product = 0;
  let squaresOfA = 0;
  let squaresOfB = 0;
  for (let at = 0; at < a.length; at++) {
    product += a[at]! * b[at]!;
    squaresOfA += a[at]! ** 2;
    squaresOfB += b[at]! ** 2;
  }
  if (squaresOfA === 0 || squaresOfB === 0) return 0;
  return Math.max(-1, Math.min(1, product / Math.sqrt(squaresOfA * squaresOfB)));
}

/** The key holds everything that the vector depends on, so a row that is found is the right one. */
function rowWithoutVector(member: MemberText, createdAt: string): Omit<CachedEmbedding, "vector"> {
  const { ref, text, contentVersion, policyVersion } = member;
  const textHash = sha256(text);
  const parts = [EMBEDDING_MODEL_ID, EMBEDDING_REVISION, ref.kind, ref.id];
  return {
    cacheKey: sha256(JSON.stringify([...parts, contentVersion, policyVersion, textHash])),
    modelId: EMBEDDING_MODEL_ID,
    modelRevision: EMBEDDING_REVISION,
    contentKind: ref.kind,
    contentId: ref.id,
    contentVersion,
    policyVersion,
    textHash,
    dimensions: EMBEDDING_DIMENSIONS,
    createdAt,
  };
}

function isUsable(vector: Float32Array): boolean {
  const isFinite = vector.every(Number.isFinite);
  return vector.length === EMBEDDING_DIMENSIONS && isFinite && vector.some((value) => value !== 0);
}
