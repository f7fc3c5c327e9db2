// `npm run bench -- NAME [arguments]`: runs one script of bench/ with the program's own Node.
import { buildTestedProgram } from "./build.mjs";
import { run } from "./setup.mjs";

const [name, ...args] = process.argv.slice(2);
if (name) {
  await buildTestedProgram();
  process.exitCode = await run(`bench/${name.replace(/\.ts$/, "")}.ts`, ...args);
} else console.log("npm run bench -- NAME; CONTRIBUTING.md lists the names.");
