// Puts one question to the system's keychain and prints the key, if there is one, as digits. Plain
// JavaScript starts sooner, and the user's first chat waits for it.
import { randomBytes } from "node:crypto";
import { Entry } from "@napi-rs/keyring";

/** @param {string | undefined} question "probe", "read" or "create" */
function answer(question) {
  // Under another name, nothing that was encrypted before could be read.
  const entry = new Entry("kestrilon-desktop", "kestrilon", { linux: { store: "secret-service" } });
  if (question === "probe") return "";
  if (question === "create" && !entry.getSecret()) entry.setSecret(randomBytes(32));
  return Buffer.from(entry.getSecret() ?? []).toString("hex");
}

try {
  process.stdout.write(answer(process.argv[2]));
} catch (error) {
  process.stderr.write(/** @type {Error} */ (error).message);
  process.exitCode = 1;
}
