/** A stretch of a chunk's text in UTF-16 code units; the end doesn't belong to it. */
export type Span = readonly [start: number, end: number];

/** A place in a record. Without a span the whole chunk is meant. */
export interface Hit {
  chunkId: string;
  span?: Span;
}

/** A place as the address and the file tabs keep it: "chunk@3-9", or the chunk's id alone. */
export function formatHit(chunkId: string, span?: Span | null): string {
  return span ? `${chunkId}@${span[0]}-${span[1]}` : chunkId;
}

/** A span that can't be read counts as none. */
export function parseHit(hit: string): Hit {
  const at = hit.lastIndexOf("@");
  if (at < 0) return { chunkId: hit };
  const chunkId = hit.slice(0, at);
  const span = /^(\d+)-(\d+)$/.exec(hit.slice(at + 1));
  return span ? { chunkId, span: [Number(span[1]), Number(span[2])] } : { chunkId };
}
