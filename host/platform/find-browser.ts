import { accessSync, constants, statSync } from "node:fs";
import { delimiter, join } from "node:path";

const isConfined = (folder: string) => /\/(snap|flatpak)(\/|$)/.test(folder);

/** Where browsers that can serve as the window are installed, the best first. */
function candidates(platform: NodeJS.Platform, env: NodeJS.ProcessEnv): string[] {
  if (platform === "darwin")
    return ["Google Chrome", "Microsoft Edge", "Chromium", "Brave Browser"].flatMap((name) =>
      ["/Applications", join(env["HOME"] ?? "", "Applications")].map((folder) =>
        join(folder, `${name}.app`, "Contents", "MacOS", name),
      ),
    );
  if (platform === "win32") {
    const folders = [env["ProgramFiles"], env["ProgramFiles(x86)"], env["LOCALAPPDATA"]];
    return [
      "Google\\Chrome\\Application\\chrome.exe",
      "Microsoft\\Edge\\Application\\msedge.exe",
      "BraveSoftware\\Brave-Browser\\Application\\brave.exe",
      "Chromium\\Application\\chrome.exe",
    ].flatMap((program) => folders.flatMap((folder) => (folder ? [`${folder}\\${program}`] : [])));
  }
  const names = [
    "google-chrome-stable",
    "google-chrome",
    "microsoft-edge-stable",
    "microsoft-edge",
    "chromium",
    "chromium-browser",
    "brave-browser",
  ];
  const folders = (env["PATH"] ?? "").split(delimiter).filter(Boolean);
  // Browsers from Snap and Flatpak can't reach every folder, so they come last.
  return [folders.filter((folder) => !isConfined(folder)), folders.filter(isConfined)].flatMap(
    (group) => names.flatMap((name) => group.map((folder) => join(folder, name))),
  );
}

function isProgram(path: string): boolean {
  try {
    accessSync(path, constants.X_OK);
    return statSync(path).isFile();
  } catch {
    return false;
  }
}

/** The program of an installed Chromium-family browser; `KESTRILON_BROWSER` names one by hand. */
export function findBrowser(
  platform: NodeJS.Platform = process.platform,
  env: NodeJS.ProcessEnv = process.env,
): string | null {
  return env["KESTRILON_BROWSER"] || (candidates(platform, env).find(isProgram) ?? null);
}
