// Builds the window's page when it is missing or older than anything it is made of.
import { readdirSync, statSync } from "node:fs";
import { join } from "node:path";
import { run } from "./setup.mjs";

const time = (path) => statSync(path, { throwIfNoEntry: false })?.mtimeMs ?? 0;

/** Folders count too: their time tells of files that were taken away. */
function newest(folder) {
  const entries = readdirSync(folder, { recursive: true });
  return Math.max(time(folder), ...entries.map((entry) => time(join(folder, entry))));
}

export async function buildPage() {
  const sources = Math.max(newest("window"), newest("common"), time("package-lock.json"));
  if (time("dist/window/index.html") > sources) return;
  console.log("正在准备窗口 · Preparing the window");
  const code = await run(
    "node_modules/vite/bin/vite.js",
    "build",
    "--config=window/vite.config.ts",
    "--logLevel=warn",
  );
  if (code) process.exit(code);
}
