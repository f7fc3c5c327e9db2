import { createHash, timingSafeEqual } from "node:crypto";

/**
 * Compares what a request presents with a secret, in a time that tells nothing about the secret. Where
 * there is none, nothing is right.
 */
export function isSameSecret(given: string | null, secret: string | undefined): boolean {
  return Boolean(given && secret) && timingSafeEqual(digest(given!), digest(secret!));
}

const digest = (text: string) => createHash("sha256").update(text).digest();
