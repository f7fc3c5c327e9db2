import { randomBytes } from "node:crypto";
import type { Keychain } from "#platform";

/** A keychain in memory, which a test can lock, empty or take away. */
export class TestKeychain implements Keychain {
  key: Buffer | null = null;
  isPresent = true;
  isLocked = false;

  constructor(key: Buffer | null = null) {
    this.key = key;
  }

  readonly isAvailable = () => Promise.resolve(this.isPresent);

  readonly read = async () => {
    if (this.isLocked) throw new Error("The user dismissed the prompt");
    return this.key;
  };

  readonly create = async () => {
    await this.read();
    return (this.key ??= randomBytes(32));
  };
}
