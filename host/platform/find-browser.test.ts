import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { delimiter, join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { findBrowser } from "./find-browser.ts";

test("the best installed browser is taken, a confined one last, a named one first", () => {
  const root = mkdtempSync(join(tmpdir(), "kestrilon-browsers-"));
  onTestFinished(() => rmSync(root, { recursive: true }));
  const install = (folder: string, name: string) => {
    mkdirSync(join(root, folder), { recursive: true });
    writeFileSync(join(root, folder, name), "", { mode: 0o755 });
  };
  const PATH = [join(root, "snap", "bin"), join(root, "bin")].join(delimiter);
  const found = (env = {}) => findBrowser("linux", { PATH, ...env })?.slice(root.length);

  expect(found()).toBeUndefined();
  install("snap/bin", "google-chrome");
  expect(found()).toBe("/snap/bin/google-chrome");
  install("bin", "chromium");
  expect(found()).toBe("/bin/chromium");
  install("bin", "microsoft-edge");
  expect(found()).toBe("/bin/microsoft-edge");
  expect(findBrowser("linux", { PATH, KESTRILON_BROWSER: "/own" })).toBe("/own");
});
