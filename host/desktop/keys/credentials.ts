import { existsSync } from "node:fs";
import { readFile } from "node:fs/promises";
import { renameSyncWhenFree, replaceFile } from "#disk";
import {
  FileCredentialStore,
  type Cipher,
  type Credential,
  type CredentialInfo,
  type CredentialStore,
} from "#models";
import { KeyLostError, log } from "#platform";
import { parseObject } from "#text";

export interface GuardedStoreOptions {
  path: string;
  /** Null while the system has no keychain; asked anew before each operation. */
  cipherOf: () => Promise<Cipher | null>;
  /** Vendors whose key may last for this run only where it can't be kept. */
  memoryProviders: readonly string[];
  /** What the user reads when a key is refused. */
  messages: Record<Refusal, () => string>;
  onDecryptFailure: (label: string, error: unknown) => void;
}

type Refusal = "unavailable" | "locked";

/** A key was not taken, because it could not have been kept safely. */
class SecureStorageError extends Error {
  override name = "SecureStorageError";
  readonly code: string;

  constructor(message: string, reason: Refusal, options?: ErrorOptions) {
    super(message, options);
    this.code = `secure_storage_${reason}`;
  }
}

/** What can be done with the file of keys. */
type Access =
  | { file: CredentialStore }
  /** Nothing can be written; an older version may have left readable keys. */
  | { file: null; refusal: Refusal; legacy: Map<string, Credential> };

/**
 * The keys of models. They are written encrypted or not at all, and a file that can't be
 * read is never overwritten.
 */
export function createGuardedCredentialStore(options: GuardedStoreOptions): CredentialStore {
  const { path, cipherOf, memoryProviders, messages } = options;
  const memory = new Map<string, Credential>();
  let last: { cipher: Cipher | null; access: Promise<Access> } | undefined;

  const refused = (reason: Refusal, options?: ErrorOptions) =>
    new SecureStorageError(messages[reason](), reason, options);

  /** Looks at the file once, and again when a keychain has turned up. */
  async function open(): Promise<Access> {
    const cipher = await cipherOf();
    if (last && (last.cipher || !cipher)) return last.access;
    const access = inspect(cipher);
    last = { cipher, access };
    access.catch(() => (last = undefined));
    return access;
  }

  async function inspect(cipher: Cipher | null): Promise<Access> {
    const content = await readFile(path).catch((error: NodeJS.ErrnoException) => {
      if (error.code === "ENOENT") return Buffer.alloc(0);
      throw error;
    });
    const legacy = plainKeys(content);
    if (!cipher) return { file: null, refusal: "unavailable", legacy: legacy ?? new Map() };

    const saving: Cipher = {
      ...cipher,
      encrypt: (text) =>
        Promise.try(() => cipher.encrypt(text)).catch((error: unknown) => {
          throw refused("unavailable", { cause: error });
        }),
    };
    if (legacy) {
      replaceFile(path, await saving.encrypt(JSON.stringify(Object.fromEntries(legacy))));
      log("credentials.bin 是明文(旧版本留下的),已改写成密文");
    } else if (content.length) {
      try {
        await cipher.decrypt(content);
      } catch (error) {
        if (error instanceof KeyLostError)
          return { file: new FileCredentialStore(path, startingAnew(path, saving)) };
        options.onDecryptFailure("模型 key 文件", error);
        return { file: null, refusal: "locked", legacy: new Map() };
      }
    }
    return { file: new FileCredentialStore(path, saving) };
  }

  return {
    async read(id, signal) {
      const access = await open();
      if (memory.has(id)) return memory.get(id);
      return access.file ? access.file.read(id, signal) : access.legacy.get(id);
    },

    async list(signal) {
      const access = await open();
      const kept = access.file ? await access.file.list(signal) : infosOf(access.legacy);
      return [...infosOf(memory), ...kept.filter(({ providerId }) => !memory.has(providerId))];
    },

    async modify(id, change, signal) {
      const access = await open();
      if (access.file) {
        const next = await access.file.modify(id, (kept) => change(memory.get(id) ?? kept), signal);
        memory.delete(id); // The file has the newer one now.
        return next;
      }
      if (!memoryProviders.includes(id)) throw refused(access.refusal);
      const next = await change(memory.get(id) ?? access.legacy.get(id));
      if (next) memory.set(id, next);
      else memory.delete(id);
      return next;
    },

    async delete(id, signal) {
      const access = await open();
      memory.delete(id);
      if (access.file) await access.file.delete(id, signal);
      else if (access.legacy.has(id)) throw refused(access.refusal);
    },
  };
}

function infosOf(keys: Map<string, Credential>): CredentialInfo[] {
  return Array.from(keys, ([providerId, { type }]) => ({ providerId, type }));
}

/** The keys of a file that an older version wrote in the clear; null for any other file. */
function plainKeys(content: Buffer): Map<string, Credential> | null {
  const keys = parseObject(content.toString());
  return keys && new Map(Object.entries(keys as Record<string, Credential>));
}

/**
 * For a file whose key is lost: it reads as empty, and what is saved first puts it aside, since the
 * keychain's lost entry may come back from a backup.
 */
function startingAnew(path: string, cipher: Cipher): Cipher {
  let isAside = false;
  return {
    async encrypt(text) {
      const bytes = await cipher.encrypt(text);
      if (!isAside) renameSyncWhenFree(path, freeName(`${path}.unreadable`));
      isAside = true;
      return bytes;
    },
    decrypt: (bytes) => (isAside ? cipher.decrypt(bytes) : "{}"),
  };
}

export function freeName(path: string): string {
  let name = path;
  for (let number = 2; existsSync(name); number++) name = `${path}-${number}`;
  return name;
}
