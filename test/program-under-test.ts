// The program as users start it, but with a keychain in memory and with the test's vendor in place of
// every real one. `STAND_IN_VENDOR` is that vendor's address.
import { startProgram } from "../host/start-program.ts";
import { buildPage } from "../scripts/page.mjs";
import { TestKeychain } from "./keychain.ts";
import { goOffline } from "./offline.ts";
import { fetchFrom } from "./stand-in-vendor.ts";

process.once("disconnect", () => process.exit()); // The test that started it is gone.
await buildPage();
process.env["KESTRILON_LOCAL_MODE"] = "1";
goOffline();
const keychain = new TestKeychain(Buffer.alloc(32, 1)); // The same at every start.
keychain.isPresent = process.env["STAND_IN_KEYCHAIN"] !== "absent";
await startProgram({
  keychain,
  externalPort: Number(process.env["STAND_IN_EXTERNAL_PORT"] ?? 0),
  platform: (process.env["STAND_IN_PLATFORM"] ?? process.platform) as NodeJS.Platform,
  fetch: fetchFrom(process.env["STAND_IN_VENDOR"]!),
});
