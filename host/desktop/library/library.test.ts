import { mkdtempSync, readdirSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { replaceFile } from "#disk";
import { resolveEngine } from "#engine";
import type { Environment } from "#platform";
import { jobEnd } from "#test/job-end";
import { TestKeychain } from "#test/keychain";
import { goOffline } from "#test/offline";
import { readingModel } from "#test/reading-model";
import { StandInVendor } from "#test/stand-in-vendor";
import { libraryDirsFor } from "./library-dirs.ts";
import { createCredentials, openLibrary } from "./library.ts";
import { createSecureStorage } from "../keys/secure-storage.ts";

goOffline(); // Search by meaning would fetch its model.
vi.spyOn(console, "log").mockImplementation(() => {});

const KEY = "sk-from-the-keychain";

/** A library whose key for DeepSeek was saved before; the login shell answers when the test lets it. */
async function prepare(vendor: StandInVendor) {
  const userData = mkdtempSync(join(tmpdir(), "kestrilon-library-"));
  onTestFinished(() => {
    // The first library's model folder counts for the whole process: the next would make it again.
    delete process.env["KESTRILON_EMBEDDING_CACHE_DIR"];
    rmSync(userData, { recursive: true });
  });
  const shell = Promise.withResolvers<Environment>();
  const program = {
    userData,
    token: "a".repeat(48),
    version: "1",
    secureStorage: createSecureStorage(new TestKeychain(), () => {}),
    shellEnv: shell.promise,
    fetch: vendor.fetch,
  };
  const credentials = createCredentials(program);
  await credentials.modify("deepseek", () => Promise.resolve({ type: "api_key", key: KEY }));
  const defaultModel = "deepseek/deepseek-flash";
  replaceFile(join(userData, "harness", "prefs.json"), JSON.stringify({ defaultModel }));
  const dirs = libraryDirsFor(userData, "default");
  return {
    userData,
    shell,
    open: async () => {
      const library = await openLibrary({
        ...program,
        profileId: "default",
        dirs,
        port: 0,
        maintenance: () => false,
        credentials,
      });
      onTestFinished(library.close);
      return library;
    },
  };
}

function ask(origin: string, path: string, body?: FormData | string): Promise<Response> {
  const authorization = `Bearer ${"a".repeat(48)}`;
  const headers = { authorization, connection: "close", "accept-language": "en" };
  return fetch(origin + path, { method: "POST", headers, ...(body && { body }) });
}

test("a record that arrives before the models is read by them, with the stored key", async () => {
  await using vendor = await StandInVendor.start();
  vendor.otherwise = readingModel;
  const { open, shell } = await prepare(vendor);
  const { server } = await open();
  expect(await (await ask(server.origin, "/harness/rpc")).json()).toEqual({
    error: "harness_not_ready",
  });

  const form = new FormData();
  form.append("files", new File(["# Trip\n\nLighthouses were built of granite."], "Trip.md"));
  const upload = await ask(server.origin, "/api/upload", form);
  const { uploadId } = (await upload.json()) as { uploadId: string };
  const commit = ask(server.origin, `/api/upload/${uploadId}/commit`);
  shell.resolve({});
  const end = jobEnd((await (await commit).json()) as { jobId: string });
  expect(await end).toMatchObject({ succeeded: 1, waiting: 0 });
  expect(new Set(vendor.requests.map(({ key }) => key))).toEqual(new Set([KEY]));
});

test("the long outputs of an agent's tools go with their chat, also with one that was deleted before", async () => {
  await using vendor = await StandInVendor.start();
  const { userData, open, shell } = await prepare(vendor);
  shell.resolve({});
  const spill = join(libraryDirsFor(userData, "default").harness, "spill");
  const keep = (id: string) => replaceFile(join(spill, id, "call.txt"), "A long output");
  keep("deleted-before");
  const { server, ready } = await open();
  await ready;
  const call = async (method: string, params: object) => {
    const body = JSON.stringify({ jsonrpc: "2.0", id: 1, method, params });
    const answer = await (await ask(server.origin, "/harness/rpc", body)).json();
    return (answer as { result: { sessionId: string } }).result;
  };
  const kept = await call("session/create", { provider: "kestrilon" });
  const deleted = await call("session/create", { provider: "kestrilon" });
  for (const { sessionId } of [kept, deleted]) keep(sessionId);
  await call("session/delete", { sessionId: deleted.sessionId });
  await expect.poll(() => readdirSync(spill)).toEqual([kept.sessionId]);
});

test("a library closes though the login shell never answers", async () => {
  await using vendor = await StandInVendor.start();
  const { open } = await prepare(vendor);
  const { close } = await open();
  const engine = resolveEngine(null);
  await close();
  await expect(engine).rejects.toThrow("还没配置模型");
});

test("chats that can't start say why, and records don't wait for them", async () => {
  await using vendor = await StandInVendor.start();
  const { userData, open, shell } = await prepare(vendor);
  writeFileSync(join(userData, "scratch"), "");
  shell.resolve({});
  const { server, ready } = await open();
  await ready;
  const answer = await ask(server.origin, "/harness/rpc");
  expect(answer.status).toBe(503);
  expect(await answer.json()).toEqual({
    code: "harness_failed",
    error: expect.stringMatching(/^The chat service did not start\. .*scratch/),
  });
  await expect(resolveEngine(null)).rejects.toThrow("还没配置模型");
});
