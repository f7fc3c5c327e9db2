// `npm test`: first the checks, then every test. Arguments choose test files.
import { resolve } from "node:path";
import { run } from "./setup.mjs";

// Tests start many threads and programs, and each would compile the same packages again.
process.env.NODE_COMPILE_CACHE = resolve("node_modules/.cache/node");

const files = process.argv.slice(2);
const failed =
  (files.length === 0 && (await run("scripts/check.mjs"))) ||
  (await run("node_modules/vitest/vitest.mjs", "run", ...files));
process.exitCode = failed;
