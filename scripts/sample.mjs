// `npm run sample`: sets up what is missing and runs test/sample/main.ts.
import { buildPage } from "./page.mjs";
import { run } from "./setup.mjs";

await buildPage();
process.exitCode = await run("test/sample/main.ts", ...process.argv.slice(2));
