// `npm run bench -- NAME [arguments]`: runs one script of bench/ with the program's own Node.
import { buildPage } from "./page.mjs";
import { run } from "./setup.mjs";

const [name, ...args] = process.argv.slice(2);
if (name) {
  await buildPage();
  process.exitCode = await run(`bench/${name.replace(/\.ts$/, "")}.ts`, ...args);
} else console.log("npm run bench -- NAME; CONTRIBUTING.md lists the names.");
