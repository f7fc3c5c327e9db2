// Runs the program of this folder: sets up what is missing first.
import { resolve } from "node:path";
import { buildHost, buildPage } from "./build.mjs";
import { run } from "./setup.mjs";

// A developer's run takes the host as it is written.
const isDevelopment = process.argv.includes("--dev");

await buildPage();
if (!isDevelopment) await buildHost();

/** Resolves to the exit code. */
export function runProgram(args) {
  // The program as users start it reads no environment files.
  process.env.KESTRILON_LOCAL_MODE = "1";
  // Kept beside the packages, the compiled program starts some 200 ms sooner.
  process.env.NODE_COMPILE_CACHE = resolve("node_modules/.cache/node");
  // On Linux memory that threads have freed would otherwise stay with the program for good. Far smaller
  // steps than 16 MB make every allocation slow.
  process.env["MALLOC_TRIM_THRESHOLD_"] ??= String(2 ** 24);
  return run(isDevelopment ? "host/main.ts" : "dist/host/main.js", ...args);
}
