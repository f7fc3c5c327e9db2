import { systemKeychain } from "#platform";
import { startProgram } from "./start-program.ts";

await startProgram({ keychain: systemKeychain, fetch, platform: process.platform });
