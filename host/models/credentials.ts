import { readFile } from "node:fs/promises";
import { replaceFile } from "#disk";
import { parseObject } from "#text";
import type { Credential, CredentialInfo, CredentialStore } from "./client.ts";

/** Keeps a text unreadable to others; the system's keychain may take its time. */
export interface Cipher {
  encrypt(text: string): Uint8Array | Promise<Uint8Array>;
  decrypt(bytes: Uint8Array): string | Promise<string>;
}

type Table = Map<string, Credential>;
interface Options {
  signal?: AbortSignal;
}

/** Keys by vendor. Operations run one after another; an aborted one does nothing. */
abstract class TableStore implements CredentialStore {
  #last: Promise<unknown> = Promise.resolve();

  protected abstract load(): Promise<Table>;
  protected abstract save(table: Table): Promise<void>;

  read(providerId: string, options?: Options): Promise<Credential | undefined> {
    return this.#inTurn(options, async () => (await this.load()).get(providerId));
  }

  list(options?: Options): Promise<CredentialInfo[]> {
    return this.#inTurn(options, async () =>
      Array.from(await this.load(), ([providerId, { type }]) => ({ providerId, type })),
    );
  }

  /** A change that returns undefined removes the entry. */
  modify(
    providerId: string,
    change: (current: Credential | undefined) => Promise<Credential | undefined>,
    options?: Options,
  ): Promise<Credential | undefined> {
    return this.#inTurn(options, async () => {
      const table = await this.load();
      const next = await change(table.get(providerId));
      if (next) table.set(providerId, next);
      else table.delete(providerId);
      await this.save(table);
      return next;
    });
  }

  delete(providerId: string, options?: Options): Promise<void> {
    return this.#inTurn(options, async () => {
      const table = await this.load();
      if (table.delete(providerId)) await this.save(table);
    });
  }

  #inTurn<T>(options: Options | undefined, operation: () => Promise<T>): Promise<T> {
    const turn = this.#last.then(() => {
      options?.signal?.throwIfAborted();
      return operation();
    });
    this.#last = turn.catch(() => {});
    return turn;
  }
}

/** Keys in one encrypted file, read anew by every operation. */
export class FileCredentialStore extends TableStore {
  readonly #path: string;
  readonly #cipher: Cipher;

  constructor(path: string, cipher: Cipher) {
    super();
    this.#path = path;
    this.#cipher = cipher;
  }

  protected async load(): Promise<Table> {
    const bytes = await readFile(this.#path).catch((error: NodeJS.ErrnoException) => {
      if (error.code === "ENOENT") return null;
      throw error;
    });
    if (!bytes?.length) return new Map();
    const table = parseObject(await this.#cipher.decrypt(bytes));
    // The parser's own error would quote the keys.
    if (!table) throw new Error(`凭据文件格式不对:${this.#path}`);
    return new Map(Object.entries(table as Record<string, Credential>));
  }

  protected async save(table: Table): Promise<void> {
    replaceFile(this.#path, await this.#cipher.encrypt(JSON.stringify(Object.fromEntries(table))));
  }
}

/** Keys for one run of the program, where no keychain can keep them. */
export class MemoryCredentialStore extends TableStore {
  #table: Table = new Map();

  protected load(): Promise<Table> {
    return Promise.resolve(new Map(this.#table));
  }

  protected save(table: Table): Promise<void> {
    this.#table = table;
    return Promise.resolve();
  }
}
