// `npm run check`: format, then lint, types and import order in one run. Arguments choose folders.
import { run } from "./setup.mjs";

const paths = process.argv.slice(2);
const format = await run(
  "node_modules/oxfmt/bin/oxfmt",
  "--check",
  ...(paths.length ? paths : ["."]),
);
const lint = await run("node_modules/oxlint/bin/oxlint", ...paths);
process.exitCode = format || lint;
