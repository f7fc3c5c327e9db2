// `npm run sample`: sets up what is missing and runs test/sample/main.ts.
import { buildTestedProgram } from "./build.mjs";
import { run } from "./setup.mjs";

await buildTestedProgram();
process.exitCode = await run("test/sample/main.ts", ...process.argv.slice(2));
