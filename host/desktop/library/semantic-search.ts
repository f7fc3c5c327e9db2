import { join } from "node:path";
import { log, stackOf } from "#platform";
import { startSemanticRetrieval, type SemanticRetrieval } from "#recall";
import { openLocalMemoryContext } from "#server";
import { readProfiles } from "../profiles.ts";
import { libraryDirsFor } from "./library-dirs.ts";

export const embeddingCache = (folder: string) => join(folder, "models", "semantic-embedding");

/** Starts search by meaning; without it, questions are answered by their words. */
export function startSearch(userData: string): SemanticRetrieval | null {
  try {
    // Older versions kept the model in each library.
    const folders = readProfiles(userData).profiles.map(({ id }) => libraryDirsFor(userData, id));
    const legacyCacheDirs = folders.map(({ data }) => embeddingCache(data));
    return startSemanticRetrieval(openLocalMemoryContext().store, { legacyCacheDirs });
  } catch (error) {
    log(`语义检索启动失败:${stackOf(error)}`);
    return null;
  }
}
