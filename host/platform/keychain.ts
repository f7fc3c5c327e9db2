import { execFile } from "node:child_process";
import { join } from "node:path";

/** Keeps the program's one secret key for its user. The program encrypts credentials with it. */
export interface Keychain {
  /** Whether this system has a keychain that answers. */
  isAvailable: () => Promise<boolean>;
  /** The key, or null when the keychain holds none. Fails when the keychain refuses to say. */
  read: () => Promise<Buffer | null>;
  /** The key, made now if there is none. */
  create: () => Promise<Buffer>;
}

type KeychainQuestion = "probe" | "read" | "create";

/**
 * A process of its own asks the keychain: the question lasts until the user has unlocked it, and would
 * keep this process from ending meanwhile.
 */
function ask(question: KeychainQuestion): Promise<Buffer | null> {
  return new Promise((resolve, reject) => {
    const script = join(import.meta.dirname, "ask-keychain.js");
    const child = execFile(process.execPath, [script, question], (error, answer, complaint) => {
      process.off("exit", stop);
      if (error) reject(new Error(complaint.trim() || error.message));
      else resolve(answer ? Buffer.from(answer, "hex") : null);
    });
    const stop = () => void child.kill("SIGKILL");
    process.once("exit", stop);
  });
}

/** The keychain of macOS, the credential manager of Windows, the desktop's keyring on Linux. */
export const systemKeychain: Keychain = {
  isAvailable: () =>
    ask("probe").then(
      () => true,
      () => false,
    ),
  read: () => ask("read"),
  async create() {
    const key = await ask("create");
    if (!key) throw new Error("The keychain did not keep the key");
    return key;
  },
};
