import { bridge, type SecureStorageStatus } from "#api";
import type { Cipher } from "#models";
import { isSealed, log, seal, unseal, type AppWindow, type Keychain } from "#platform";
import { messageOf } from "#text";

/** How long a missing keychain isn't looked for again. */
const ABSENT_MS = 3000;

export type SecureStorage = ReturnType<typeof createSecureStorage>;

/**
 * What this run of the program knows of the keychain. The window hears once when stored keys can't be read, and
 * when a keychain that was missing has turned up.
 */
export function createSecureStorage(keychain: Keychain, push: AppWindow["push"]) {
  let decryptFailed = false;
  let available: Promise<boolean> | undefined;
  let wasMissing = false;
  let key: Promise<Buffer | null> = Promise.resolve(null);

  /** One question at a time, since each may ask the user; the key is remembered, a refusal is not. */
  function ask(question: "read" | "create"): Promise<Buffer | null> {
    return (key = key.catch(() => null).then((known) => known ?? keychain[question]()));
  }

  const cipher: Cipher = {
    async encrypt(text) {
      return seal(text, (await ask("create"))!);
    },
    async decrypt(bytes) {
      if (!isSealed(bytes)) throw new Error("The file was not written by this program");
      return unseal(bytes, await ask("read"));
    },
  };

  function isAvailable(): Promise<boolean> {
    return (available ??= keychain.isAvailable().then((answers) => {
      if (!answers) setTimeout(() => (available = undefined), ABSENT_MS).unref();
      else if (wasMissing) void tell();
      wasMissing = !answers;
      return answers;
    }));
  }

  async function status(): Promise<SecureStorageStatus> {
    return { available: await isAvailable(), decryptFailed };
  }

  const tell = async () => push(bridge.secureStorage.onStatus.channel, await status());

  return {
    status,
    /** Null where no keychain can keep the key: then nothing secret may be written. */
    cipher: async (): Promise<Cipher | null> => ((await isAvailable()) ? cipher : null),
    /** Reports a file that can't be read; it must be left as it is. */
    noteDecryptFailure: (label: string, error: unknown): void => {
      log(`${label} 解密失败,原文件保留不动:${messageOf(error)}`);
      if (decryptFailed) return;
      decryptFailed = true;
      void tell();
    },
  };
}
