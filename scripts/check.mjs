// `npm run check`: format, then lint, types and import order in one run, then code and
// packages that nothing uses. Arguments choose folders, and leave out that last search.
import { run } from "./setup.mjs";

const paths = process.argv.slice(2);
const format = await run(
  "node_modules/oxfmt/bin/oxfmt",
  "--check",
  ...(paths.length ? paths : ["."]),
);
const lint = await run("node_modules/oxlint/bin/oxlint", ...paths);
const unused = paths.length ? 0 : await run("node_modules/knip/bin/knip.js", "--no-progress");
process.exitCode = format || lint || unused;
