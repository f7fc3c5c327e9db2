import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { TestKeychain } from "#test/keychain";
import { createGuardedCredentialStore } from "./credentials.ts";
import { createSecureStorage } from "./secure-storage.ts";

let path: string;
let keychain: TestKeychain;
beforeEach(() => {
  const folder = mkdtempSync(join(tmpdir(), "kestrilon-keys-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  path = join(folder, "credentials.bin");
  keychain = new TestKeychain();
  vi.spyOn(console, "log").mockImplementation(() => {});
  return () => vi.restoreAllMocks();
});

/** One run of the program. */
function run() {
  const told: unknown[][] = [];
  const storage = createSecureStorage(keychain, (...news) => told.push(news));
  const store = createGuardedCredentialStore({
    path,
    cipherOf: storage.cipher,
    memoryProviders: ["relay"],
    messages: { unavailable: () => "no keychain", locked: () => "locked" },
    onDecryptFailure: storage.noteDecryptFailure,
  });
  const save = (id: string, key: string) =>
    store.modify(id, () => Promise.resolve({ type: "api_key", key }));
  const keyOf = async (id: string) => {
    const credential = await store.read(id);
    return credential?.type === "api_key" ? credential.key : undefined;
  };
  return { storage, store, save, keyOf, told };
}

const plain = JSON.stringify({ xai: { type: "api_key", key: "sk-old" } });
const files = () => readdirSync(join(path, "..")).toSorted();

test("a key survives the program and stands nowhere in the clear", async () => {
  expect(await run().keyOf("xai")).toBeUndefined();
  expect(keychain.key).toBeNull(); // Nobody is asked to unlock a keychain for nothing.
  await run().save("xai", "sk-secret");
  expect(readFileSync(path, "latin1")).not.toMatch(/xai|secret/);
  expect(await run().keyOf("xai")).toBe("sk-secret");
});

test("without a keychain only keys for one run are taken, until one turns up", async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  keychain.isPresent = false;
  const { save, keyOf, store, storage, told } = run();
  const refusal = { message: "no keychain", code: "secure_storage_unavailable" };
  await expect(save("xai", "sk-1")).rejects.toMatchObject(refusal);
  await save("relay", "sk-relay");
  expect(await store.list()).toEqual([{ providerId: "relay", type: "api_key" }]);
  expect(await storage.status()).toEqual({ available: false, decryptFailed: false });
  expect(files()).toEqual([]);

  keychain.isPresent = true;
  await vi.advanceTimersByTimeAsync(5000);
  await save("xai", "sk-1");
  await save("relay", "sk-newer");
  expect([await keyOf("xai"), await keyOf("relay")]).toEqual(["sk-1", "sk-newer"]);
  expect(await run().keyOf("relay")).toBe("sk-newer");
  const news = { available: true, decryptFailed: false };
  expect(told).toEqual([["kestrilon:secure-storage-status", news]]);
});

test("keys that an older version left in the clear are readable, and encrypted once that can be", async () => {
  writeFileSync(path, plain);
  keychain.isPresent = false;
  const { keyOf, store } = run();
  expect(await keyOf("xai")).toBe("sk-old");
  await expect(store.delete("xai")).rejects.toThrow("no keychain");
  await store.delete("deepseek");
  expect(readFileSync(path, "utf8")).toBe(plain);

  keychain.isPresent = true;
  expect(await run().keyOf("xai")).toBe("sk-old");
  expect(readFileSync(path, "latin1")).not.toContain("sk-old");
  expect(await run().keyOf("xai")).toBe("sk-old");
});

test.each(["a refusing keychain", "a damaged file"])(
  "with %s the file stays as it is, and the window hears of it once",
  async (trouble) => {
    await run().save("xai", "sk-1");
    const content = readFileSync(path);
    if (trouble === "a damaged file") content[content.length - 1]! ^= 1;
    else keychain.isLocked = true;
    writeFileSync(path, content);

    const { save, keyOf, storage, told } = run();
    expect(await keyOf("xai")).toBeUndefined();
    const refusal = { message: "locked", code: "secure_storage_locked" };
    await expect(save("xai", "sk-2")).rejects.toMatchObject(refusal);
    await save("relay", "sk-relay");
    expect(await keyOf("relay")).toBe("sk-relay");
    storage.noteDecryptFailure("another file", new Error("damaged"));
    const news = { available: true, decryptFailed: true };
    expect(await storage.status()).toEqual(news);
    expect(told).toEqual([["kestrilon:secure-storage-status", news]]);
    expect(readFileSync(path)).toEqual(content);
  },
);

test("when the keychain has lost the key, new keys can be saved and the old file is kept", async () => {
  for (const key of ["sk-1", "sk-2", "sk-3"]) {
    const { save, keyOf, told } = run();
    expect(await keyOf("xai")).toBeUndefined();
    await save("xai", key);
    await save("deepseek", key);
    expect([await keyOf("xai"), await run().keyOf("xai")]).toEqual([key, key]);
    expect(told).toEqual([]);
    keychain.key = null;
  }
  const name = "credentials.bin";
  expect(files()).toEqual([name, `${name}.unreadable`, `${name}.unreadable-2`]);
});

test("a keychain that takes no key leaves everything as it was", async () => {
  await run().save("xai", "sk-1");
  const { key } = keychain;
  keychain.key = null;
  const { save, keyOf } = run();
  expect(await keyOf("xai")).toBeUndefined();
  keychain.isLocked = true;
  await expect(save("xai", "sk-2")).rejects.toThrow("no keychain");
  Object.assign(keychain, { key, isLocked: false });
  expect(await run().keyOf("xai")).toBe("sk-1");
});
