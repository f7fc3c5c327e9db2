import type { PlovikTuning } from "#intake";
import type { BrowserProcess, Keychain, Lifetime } from "#platform";
import type { FeedSettings } from "#updates";

/** What the program reaches outside itself; a test lends its own. */
export interface Surroundings {
  /** Keeps the key with which secrets are encrypted. */
  keychain: Keychain;
  /** Makes the requests to the vendors of models. */
  fetch: typeof globalThis.fetch;
  /** Whose dialogs, tray and file manager are used. */
  platform: NodeJS.Platform;
  /** Where outside tools are listened to, in place of the usual port. */
  externalPort?: number;
  /** A backend in place of the maker's own; null: none at all. */
  backendUrl?: string | null;
  /** A feed of updates in place of the maker's own. */
  updateFeed?: FeedSettings | undefined;
  /** For a Plovik service on this computer. */
  plovikTuning?: PlovikTuning;
}

/** What stands before the rest of the program is loaded. */
export interface DesktopStart {
  userData: string;
  version: string;
  development: boolean;
  lifetime: Lifetime;
  /** It is starting already, to serve as the first window. */
  browser: BrowserProcess;
  /** Starts another one. */
  newBrowser: () => BrowserProcess;
  surroundings: Surroundings;
}

export type DeveloperSettings = ReturnType<typeof developerSettings>;

/** Settings from the environment that count in development runs only. */
export function developerSettings(development: boolean) {
  const setting = (name: string) => (development && process.env[`KESTRILON_${name}`]) || undefined;
  return {
    locale: setting("LOCALE"),
    /** The address at which a development server offers the page. */
    pageAddress: setting("RENDERER_URL"),
    /** Where the default profile's memory is kept, in place of its usual folder. */
    dataDir: setting("DATA_DIR"),
    /** In place of the home folder, for the coding agents' session files. */
    cliHome: setting("CLI_HOME"),
    externalPort: Number(setting("EXTERNAL_MCP_PORT")) || undefined,
    /** Folders that stand in for the folder dialog's answers. */
    scriptedFolders: setting("PICK_DIRECTORY"),
    /** Web links are only logged. */
    isMuted: setting("OPEN_EXTERNAL") === "none",
  };
}
