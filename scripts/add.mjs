// `npm run add -- NAME`: adds a package, as one for the packaged Node.
import { runNpm } from "./setup/npm.mjs";

process.exitCode = await runNpm("install", ...process.argv.slice(2));
