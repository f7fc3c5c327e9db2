export type RetrievalKind = "node" | "event" | "chunk";

/** A passage that can be found by its meaning. */
export type RetrievalUnit = {
  unitKey: string;
  kind: RetrievalKind;
  memoryId: string;
  /** The claim it was built from, for nodes and events. */
  contribId: string | null;
  chunkId: string | null;
  textHash: string;
  /** Of the model and of the way passages are cut. */
  modelRevision: string;
};

/** A long passage has several vectors, numbered by `part` from 0. */
export type RetrievalVectorRow = RetrievalUnit & { part: number; vector: Float32Array };
