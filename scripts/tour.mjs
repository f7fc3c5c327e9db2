// `npm run tour`: sets up what is missing and runs test/tour/main.ts.
import { buildPage } from "./page.mjs";
import { run } from "./setup.mjs";

await buildPage();
process.exitCode = await run("test/tour/main.ts", ...process.argv.slice(2));
