import type { Keychain } from "#platform";

/** Shows a developer the program without a keychain, or with one that refuses. */
export function withFaults(keychain: Keychain, env: NodeJS.ProcessEnv): Keychain {
  const isMissing = env["KESTRILON_FORCE_NO_SAFE_STORAGE"] === "1";
  const refuses = env["KESTRILON_FORCE_DECRYPT_FAIL"] === "1";
  return {
    ...keychain,
    ...(isMissing && { isAvailable: () => Promise.resolve(false) }),
    ...(refuses && { read: () => Promise.reject(new Error("KESTRILON_FORCE_DECRYPT_FAIL")) }),
  };
}
