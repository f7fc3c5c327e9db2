// Builds the window's page when it is missing or older than anything it is made of.
import { readdirSync, renameSync, rmSync, statSync } from "node:fs";
import { join } from "node:path";
import { run } from "./setup.mjs";

const time = (path) => statSync(path, { throwIfNoEntry: false })?.mtimeMs ?? 0;

/** Folders count too: their time tells of files that were taken away. */
function newest(folder) {
  const entries = readdirSync(folder, { recursive: true });
  return Math.max(time(folder), ...entries.map((entry) => time(join(folder, entry))));
}

function isCurrent() {
  const sources = Math.max(newest("window"), newest("common"), time("package-lock.json"));
  return time("dist/window/index.html") > sources;
}

export async function buildPage() {
  if (isCurrent()) return;
  console.log("正在准备窗口 · Preparing the window");
  // Built aside and put in place whole, since another start may be at the same.
  const fresh = `dist/window-${process.pid}`;
  const code = await run(
    "node_modules/vite/bin/vite.js",
    "build",
    "--config=window/vite.config.ts",
    `--outDir=../${fresh}`,
    "--bypass-lock",
    "--logLevel=warn",
  );
  if (code) process.exit(code);
  if (!isCurrent()) {
    rmSync("dist/window", { recursive: true, force: true });
    renameSync(fresh, "dist/window");
  }
  rmSync(fresh, { recursive: true, force: true });
}
