// `node scripts/run.mjs FILE [arguments]`: runs a script on the packaged Node, and sets up what is missing first.
import { run } from "./setup.mjs";

process.exitCode = await run(...process.argv.slice(2));
