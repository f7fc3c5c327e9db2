// Puts one question to the system's keychain and prints the key, if there is one, as digits.
import { randomBytes } from "node:crypto";
import { Entry } from "@napi-rs/keyring";
import type { KeychainQuestion } from "./keychain.ts";

function answer(question: KeychainQuestion): string {
  // Under another name, nothing that was enciphered before could be read.
  const options = { linux: { store: "secret-service" } } as const;
  const entry = new Entry("kestrilon-desktop", "kestrilon", options);
  if (question === "probe") return "";
  if (question === "create" && !entry.getSecret()) entry.setSecret(randomBytes(32));
  return Buffer.from(entry.getSecret() ?? []).toString("hex");
}

try {
  process.stdout.write(answer(process.argv[2] as KeychainQuestion));
} catch (error) {
  process.stderr.write((error as Error).message);
  process.exitCode = 1;
}
