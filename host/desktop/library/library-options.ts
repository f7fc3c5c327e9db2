import type { BackendClient } from "#backend";
import type { PlovikTuning } from "#intake";
import type { CredentialStore, Fetch } from "#models";
import type { NotificationCenter } from "#notifications";
import type { Environment } from "#platform";
import type { LocalServerOptions } from "#server";
import type { ExternalAccess } from "../external-tools.ts";
import type { LibraryDirs } from "./library-dirs.ts";
import type { SecureStorage } from "../keys/secure-storage.ts";

/** What all libraries of one run have in common. */
export interface ProgramRun {
  userData: string;
  /** With this token the window may call the server of any library. */
  token: string;
  version: string;
  secureStorage: SecureStorage;
  /** The variables of the user's login shell, which takes its time. */
  shellEnv: Promise<Environment>;
  /** Makes the requests to the vendors of models. */
  fetch: Fetch;
  /** The maker's backend, when the program has an address for it. */
  backend?: BackendClient | null;
  /** Is told of what happens in the open library. */
  center?: NotificationCenter | undefined;
  /** What the desktop itself answers on the server of every library. */
  mounts?: LocalServerOptions["mounts"];
  /** Lets outside tools reach the open library. */
  external?: ExternalAccess;
  /** Where a development run keeps the default profile's memory, in place of its usual folder. */
  defaultDataDir?: string | undefined;
  /** A developer's folder in place of the home folder, for the coding agents' session files. */
  cliHome?: string | undefined;
  plovikTuning?: PlovikTuning | undefined;
}

export interface LibraryOptions extends ProgramRun {
  profileId: string;
  dirs: LibraryDirs;
  /** 0: any free one. */
  port: number;
  /** Whether a backup or a restore is at work on the data. */
  maintenance: () => boolean;
  /** The keys of models. */
  credentials: CredentialStore;
}

/** Tells why no work may begin just now, if so. */
export function blockReasonOf({ maintenance }: LibraryOptions): () => string | null {
  return () => (maintenance() ? "backup_busy" : null);
}
