import { spawnSync } from "node:child_process";
import { existsSync } from "node:fs";
import { findBrowser } from "./find-browser.ts";

/**
 * The browser that serves as the window. Root on a Debian-like system gets Debian's Chromium when
 * there is none; `announce` is called before that takes its time.
 */
export function provideBrowser(announce: () => void): string | null {
  const installed = findBrowser();
  if (installed || process.getuid?.() !== 0 || !existsSync("/etc/debian_version")) return installed;
  announce();
  const env = { ...process.env, DEBIAN_FRONTEND: "noninteractive" };
  const run = (...args: string[]) =>
    spawnSync("apt-get", ["-qq", ...args], { env, stdio: "inherit" });
  run("update");
  // A bare system has no Chinese letters.
  const packages = ["chromium", "chromium-sandbox", "fonts-wqy-microhei"];
  run("install", "--yes", "--no-install-recommends", ...packages);
  return findBrowser();
}
