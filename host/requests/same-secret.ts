import { createHash, timingSafeEqual } from "node:crypto";

/**
 * Compares what a request presents with a secret in constant time, which reveals nothing of it. Without a
 * secret, nothing matches.
 */
export function isSameSecret(given: string | null, secret: string | undefined): boolean {
  return Boolean(given && secret) && timingSafeEqual(digest(given!), digest(secret!));
}

const digest = (text: string) => createHash("sha256").update(text).digest();
