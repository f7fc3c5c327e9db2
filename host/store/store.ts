import { SqliteAdminStore } from "./removal/admin.ts";
import { SqliteChangeStore } from "./provenance/changes.ts";
import { SqliteChunkStore } from "./records/chunks.ts";
import { SqliteContributionStore } from "./provenance/contributions.ts";
import { SqliteDictionaryStore } from "./dictionary/dictionary.ts";
import type { SqlDatabase, Synchronous } from "./sql/driver.ts";
import { SqliteEmbeddingStore } from "./search/embeddings.ts";
import { Erasure } from "./removal/erasure.ts";
import { SqliteEvidenceStore } from "./provenance/evidence.ts";
import { SqliteGraphStore } from "./memories/graph.ts";
import { SqliteMemoryStore } from "./memories/memory-events.ts";
import { SqliteMergeStore } from "./memories/merges.ts";
import { SqliteMetaStore } from "./meta.ts";
import { SqlitePlovikStore } from "./records/plovik.ts";
import { SqlitePrivacyStore } from "./provenance/privacy.ts";
import { Readers } from "./readers.ts";
import { SqliteRetrievalIndexStore } from "./search/retrieval.ts";
import { SqliteRunStore } from "./records/runs.ts";
import { SqliteSearchStore } from "./search/search.ts";
import { SqliteSettingsStore } from "./settings.ts";
import { SqliteSourceStore } from "./records/sources.ts";
import { SqliteStructureStore } from "./memories/structure.ts";
import { SqliteTagStore } from "./records/tags.ts";
import { SqliteVersionStore } from "./provenance/versions.ts";

/**
 * One open library: everything outside this room reads and writes memories through it.
 * All of it is synchronous, so no other work of the process comes between the steps of a transaction.
 */
export class SqliteStoreImpl {
  readonly userId: string;
  readonly path: string;
  readonly libraryId: string;

  readonly embeddings: SqliteEmbeddingStore;
  readonly retrieval: SqliteRetrievalIndexStore;
  readonly plovik: SqlitePlovikStore;
  readonly sources: SqliteSourceStore;
  readonly chunks: SqliteChunkStore;
  readonly memory: SqliteMemoryStore;
  readonly tags: SqliteTagStore;
  readonly dictionary: SqliteDictionaryStore;
  readonly graph: SqliteGraphStore;
  readonly runs: SqliteRunStore;
  readonly contributions: SqliteContributionStore;
  readonly evidence: SqliteEvidenceStore;
  readonly versions: SqliteVersionStore;
  readonly merges: SqliteMergeStore;
  readonly changes: SqliteChangeStore;
  readonly settings: SqliteSettingsStore;
  readonly structure: SqliteStructureStore;
  readonly privacy: SqlitePrivacyStore;
  readonly search: SqliteSearchStore;
  readonly admin: SqliteAdminStore;
  readonly meta: SqliteMetaStore;
  /** What takes deleted words out of the file. */
  readonly erasure: Erasure;
  readonly log: Pick<SqlDatabase["log"], "catchUp">;
  readonly readers = new Readers();

  readonly #db: SqlDatabase;
  readonly #closeListeners = new Set<() => void>();
  #closed = false;

  constructor(userId: string, path: string, db: SqlDatabase) {
    this.userId = userId;
    this.path = path;
    this.#db = db;
    this.embeddings = new SqliteEmbeddingStore(db);
    this.retrieval = new SqliteRetrievalIndexStore(db);
    this.plovik = new SqlitePlovikStore(db);
    this.sources = new SqliteSourceStore(db);
    this.chunks = new SqliteChunkStore(db);
    this.memory = new SqliteMemoryStore(db);
    this.tags = new SqliteTagStore(db);
    this.dictionary = new SqliteDictionaryStore(db);
    this.graph = new SqliteGraphStore(db);
    this.runs = new SqliteRunStore(db);
    this.contributions = new SqliteContributionStore(db);
    this.evidence = new SqliteEvidenceStore(db);
    this.versions = new SqliteVersionStore(db);
    this.merges = new SqliteMergeStore(db);
    this.changes = new SqliteChangeStore(db);
    this.settings = new SqliteSettingsStore(db);
    this.structure = new SqliteStructureStore(db);
    this.privacy = new SqlitePrivacyStore(db);
    this.search = new SqliteSearchStore(db);
    this.admin = new SqliteAdminStore(db, userId, path);
    this.meta = new SqliteMetaStore(db);
    this.erasure = new Erasure(db);
    this.log = db.log;
    this.libraryId = this.meta.get("library_id") ?? "";
  }

  /**
   * Runs `work` in a transaction; a nested call joins the outer one, which alone commits.
   * An outermost `durable` one is on the disk when this returns, so that a peer may drop its copy.
   */
  transaction<T>(work: () => Synchronous<T>, options: { durable?: boolean } = {}): T {
    return options.durable ? this.#durably(work) : this.#db.transaction(work);
  }

  /** Runs `work` once the outermost transaction has committed, never if it rolls back; now, outside of one. */
  afterCommit(work: () => void): void {
    this.#db.afterCommit(work);
  }

  get isClosed(): boolean {
    return this.#closed;
  }

  /** Closes the library once and tells the listeners first. */
  close(): void {
    if (this.#closed) return;
    this.#closed = true;
    try {
      for (const listener of this.#closeListeners) listener();
    } finally {
      this.#closeListeners.clear();
      this.erasure.end();
      this.#db.close();
    }
  }

  /** Calls the listener before the library closes, or now if it has; returns the way to unregister it. */
  onClose(listener: () => void): () => void {
    if (this.#closed) {
      listener();
      return () => {};
    }
    this.#closeListeners.add(listener);
    return () => void this.#closeListeners.delete(listener);
  }

  #durably<T>(work: () => Synchronous<T>): T {
    const synchronous = this.#pragma("synchronous");
    const fullSync = this.#pragma("fullfsync");
    this.#db.exec("PRAGMA synchronous = FULL; PRAGMA fullfsync = ON");
    try {
      return this.#db.transaction(work);
    } finally {
      this.#db.exec(`PRAGMA fullfsync = ${fullSync}; PRAGMA synchronous = ${synchronous}`);
    }
  }

  #pragma(name: "synchronous" | "fullfsync"): number {
    return Number(this.#db.prepare(`PRAGMA ${name}`).values()[0]?.[0]);
  }
}

/** The store over a connection that has passed the version gate and carries the schema. */
export function createSqliteStore(userId: string, path: string, db: SqlDatabase): SqliteStoreImpl {
  return new SqliteStoreImpl(userId, path, db);
}
