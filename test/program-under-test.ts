// The program as users start it, but with a keychain in memory and with the test's vendor in place of
// every real one. `STAND_IN_VENDOR` is that vendor's address; `STAND_IN_BACKEND` that of a backend, if any.
import { startProgram } from "../host/start-program.ts";
import { TestKeychain } from "./keychain.ts";
import { goOffline } from "./offline.ts";
import { QUICK } from "./stand-in-plovik.ts";
import { fetchFrom } from "./stand-in-vendor.ts";

process.once("disconnect", () => process.exit()); // The test that started it is gone.
process.env["KESTRILON_LOCAL_MODE"] = "1";
goOffline();
// A cache folder whose embedding model takes the place of the real one.
const modelCache = process.env["STAND_IN_EMBEDDING"];
if (modelCache) (await import("./small-model.ts")).lendModel(modelCache);
const keychain = new TestKeychain(Buffer.alloc(32, 1)); // The same at every start.
keychain.isPresent = process.env["STAND_IN_KEYCHAIN"] !== "absent";
const backendUrl = process.env["STAND_IN_BACKEND"] ?? null;
const toVendor = fetchFrom(process.env["STAND_IN_VENDOR"]!);
const isForBackend = (input: Parameters<typeof fetch>[0]) =>
  new URL(input instanceof Request ? input.url : input).origin === backendUrl;
await startProgram({
  keychain,
  externalPort: Number(process.env["STAND_IN_EXTERNAL_PORT"] ?? 0),
  platform: (process.env["STAND_IN_PLATFORM"] ?? process.platform) as NodeJS.Platform,
  fetch: (input, init) => (isForBackend(input) ? fetch : toVendor)(input, init),
  backendUrl,
  updateFeed: JSON.parse(process.env["STAND_IN_UPDATE_FEED"] ?? "null") ?? undefined,
  plovikTuning: QUICK,
});
