// `npm run tour`: sets up what is missing and runs test/tour/main.ts.
import { buildTestedProgram } from "./build.mjs";
import { run } from "./setup.mjs";

await buildTestedProgram();
process.exitCode = await run("test/tour/main.ts", ...process.argv.slice(2));
