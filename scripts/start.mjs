// `npm start`: sets up what is missing and runs the program.
import { resolve } from "node:path";
import { buildPage } from "./page.mjs";
import { run } from "./setup.mjs";

await buildPage();
// The program as users start it reads no environment files.
process.env.KESTRILON_LOCAL_MODE = "1";
// Kept beside the packages, the compiled program starts some 200 ms sooner.
process.env.NODE_COMPILE_CACHE = resolve("node_modules/.cache/node");
// On Linux memory that threads have freed would otherwise stay with the program for good. Far smaller
// steps than 16 MB make every allocation slow.
process.env["MALLOC_TRIM_THRESHOLD_"] ??= String(2 ** 24);
process.exitCode = await run("host/main.ts", ...process.argv.slice(2));
