import { randomBytes } from "node:crypto";
import { loginShellEnv, sparingThisComputer } from "#platform";
import { apiUrl, backendAt } from "./backend.ts";
import { externalAccess } from "./external-tools.ts";
import { withFaults } from "./keys/keychain-faults.ts";
import { createSecureStorage } from "./keys/secure-storage.ts";
import { createLargeSaves } from "./large-saves.ts";
import type { ProgramRun } from "./library/library-options.ts";
import { createNotifications } from "./notifications/notifications.ts";
import type { DesktopStart, DeveloperSettings } from "./start.ts";
import type { MainWindow } from "./window/main-window.ts";

/** Makes what serves every library of this run, and the window. */
export function createProgramRun(
  { userData, version, development, lifetime, surroundings }: DesktopStart,
  developer: DeveloperSettings,
  window: MainWindow,
  shown: Promise<void>,
) {
  const { keychain, fetch, platform, plovikTuning } = surroundings;
  const { backendUrl = apiUrl(development), externalPort } = surroundings;
  const backend = backendAt(backendUrl);
  const notifications = createNotifications({ userData, backend, window });
  if (notifications) process.once("exit", notifications.close);
  lifetime.onQuit(() => notifications?.announcements?.close());

  // Shells can take half a second of a busy processor, and nobody asks before the window stands.
  const shellEnv = shown.then(async () => sparingThisComputer(await loginShellEnv()));
  const port = developer.externalPort ?? externalPort;
  const external = externalAccess({ userData, shellEnv, development, port });
  lifetime.onQuit(external.close);

  const largeSaves = createLargeSaves(platform);
  const program: ProgramRun = {
    userData,
    mounts: [largeSaves.mount],
    external,
    token: randomBytes(24).toString("hex"),
    version,
    secureStorage: createSecureStorage(
      development ? withFaults(keychain, process.env) : keychain,
      window.broadcast,
    ),
    shellEnv,
    fetch,
    backend,
    plovikTuning,
    cliHome: developer.cliHome,
    center: notifications?.center,
    defaultDataDir: developer.dataDir,
  };
  return { program, notifications, largeSaves };
}
