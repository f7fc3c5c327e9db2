import type { Connection } from "#api";
import type { SqliteStoreImpl } from "#store";
import type { Grant } from "./grants.ts";

/** What the server of a library lends to outside tools. */
export interface OpenLibrary {
  /** The profile whose folders were opened. */
  profileId: string;
  profileName: (profileId: string) => string | undefined;
  /** Only inside `run`. */
  store: () => SqliteStoreImpl;
  /**
   * Refuses while the library is closed, cleared or maintained; closing and clearing wait for operations
   * that have begun.
   */
  run: <Result>(operation: () => Result | Promise<Result>) => Promise<Result>;
  taskBlockReason?: (() => string | null | undefined) | undefined;
  /** A client that may read has come, and will probably ask soon. */
  onQuestionAhead?: (() => void) | undefined;
}

export function generationOf(store: SqliteStoreImpl): string {
  return store.admin.generation() ?? "";
}

export function statusOf(
  { profileId, libraryId, generation }: Pick<Grant, "profileId" | "libraryId" | "generation">,
  library: OpenLibrary,
): Connection["status"] {
  if (profileId !== library.profileId) return "paused";
  const store = library.store();
  const isSame = libraryId === store.libraryId && generation === generationOf(store);
  return isSame ? "active" : "invalidated";
}
