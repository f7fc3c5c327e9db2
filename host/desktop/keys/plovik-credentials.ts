import { createHash } from "node:crypto";
import { existsSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { renameSyncWhenFree, writeDurable } from "#disk";
import type { PlovikCredentials } from "#intake";
import type { Cipher } from "#models";
import { KeyLostError } from "#platform";
import { parseObject } from "#text";
import { freeName } from "./credentials.ts";

const LOCKED = "plovik_secure_storage_locked";

/** One profile's pairing with one service: encrypted or not at all, and safe in a power cut. */
export function createPlovikCredentials(options: {
  userData: string;
  profileId: string;
  endpoint: string;
  cipherOf: () => Promise<Cipher | null>;
}): PlovikCredentials {
  const { userData, profileId, endpoint, cipherOf } = options;
  const owner = createHash("sha256").update(JSON.stringify([profileId, endpoint]));
  const path = join(userData, "plovik-credentials", `${owner.digest("hex")}.bin`);

  async function requireCipher(): Promise<Cipher> {
    const cipher = await cipherOf();
    if (!cipher) throw new Error("plovik_secure_storage_unavailable");
    return cipher;
  }

  async function inspect(): Promise<{ token: string | null; isKeyLost?: true }> {
    if (!existsSync(path)) return { token: null };
    const cipher = await requireCipher();
    let token: unknown;
    try {
      token = parseObject(await cipher.decrypt(readFileSync(path)))?.["token"];
    } catch (error) {
      if (error instanceof KeyLostError) return { token: null, isKeyLost: true };
      throw new Error(LOCKED, { cause: error });
    }
    if (token === null || (typeof token === "string" && token)) return { token };
    throw new Error(LOCKED);
  }

  /** A file that can't be read is never overwritten: the keychain's entry may come back. */
  async function save(token: string | null): Promise<void> {
    const cipher = await requireCipher();
    const { isKeyLost } = await inspect();
    const bytes = await cipher.encrypt(JSON.stringify({ token }));
    if (isKeyLost) renameSyncWhenFree(path, freeName(`${path}.unreadable`));
    writeDurable(path, bytes);
  }

  return {
    read: async () => (await inspect()).token,
    write: (text) => (text ? save(text) : Promise.reject(new Error("plovik_invalid_credential"))),
    clear: () => save(null),
  };
}
