import { holdBlobs, isBlobHeld, releaseBlobs } from "#records";
import type { SqliteStoreImpl } from "#store";
import { safely } from "./safely.ts";

const NOTE = "staged-original:";

/**
 * Keeps an original that no record refers to yet; the returned function lets go of it. The library notes
 * it: should the program end before anybody decides on the file, it isn't kept for good.
 */
export function holdOriginal(store: SqliteStoreImpl, uri: string): () => void {
  store.settings.set(`${NOTE}${uri}`, true);
  return holdBlobs([uri]);
}

/** Deletes the originals that were staged, that nobody holds any more and that became no record. */
export function dropUnusedOriginals(store: SqliteStoreImpl): void {
  safely("清理没有入库的原件", () => {
    const noted = [...store.settings.withPrefix(NOTE).keys()].map((key) => key.slice(NOTE.length));
    const free = noted.filter((uri) => !isBlobHeld(uri));
    releaseBlobs(store, free);
    store.transaction(() => free.forEach((uri) => store.settings.delete(`${NOTE}${uri}`)));
  });
}
