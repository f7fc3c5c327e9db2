import { createCipheriv, createDecipheriv, createHash, randomBytes } from "node:crypto";

/** Stands before everything sealed: it tells a sealed text from any other file. */
const MARK = Buffer.from("kestrilon sealed 1\n");
const KEY_NAME_BYTES = 8;
const NONCE_BYTES = 12;
const TAG_BYTES = 16;

/** The text was sealed with a key that nobody has any more. */
export class KeyLostError extends Error {
  override name = "KeyLostError";
}

/** A fingerprint of a key, which reveals nothing of the key itself. */
function nameOf(key: Buffer): Buffer {
  return createHash("sha256").update(MARK).update(key).digest().subarray(0, KEY_NAME_BYTES);
}

/** Makes a text unreadable without the 32 bytes of the key, whose name it carries. */
export function seal(text: string, key: Buffer): Buffer {
  const nonce = randomBytes(NONCE_BYTES);
  const cipher = createCipheriv("aes-256-gcm", key, nonce);
  const content = Buffer.concat([cipher.update(text, "utf8"), cipher.final()]);
  return Buffer.concat([MARK, nameOf(key), nonce, cipher.getAuthTag(), content]);
}

export const isSealed = (bytes: Uint8Array): boolean => MARK.equals(bytes.subarray(0, MARK.length));

/** The text as it was sealed; anything changed since then makes it fail. */
export function unseal(bytes: Uint8Array, key: Buffer | null): string {
  let at = MARK.length;
  const take = (length: number) => bytes.subarray(at, (at += length));
  const name = take(KEY_NAME_BYTES);
  if (!key || !nameOf(key).equals(name)) throw new KeyLostError("The keychain has no such key");
  const decipher = createDecipheriv("aes-256-gcm", key, take(NONCE_BYTES), {
    authTagLength: TAG_BYTES,
  }).setAuthTag(take(TAG_BYTES));
  return Buffer.concat([decipher.update(bytes.subarray(at)), decipher.final()]).toString();
}
