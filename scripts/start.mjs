// `npm start`: sets up what is missing and runs the program.
import { buildPage } from "./page.mjs";
import { run } from "./setup.mjs";

await buildPage();
// The program as users start it reads no environment files.
process.env.KESTRILON_LOCAL_MODE = "1";
process.exitCode = await run("host/main.ts", ...process.argv.slice(2));
