import { join } from "node:path";
import {
  FileModelsStore,
  ModelRuntime,
  PrefsStore,
  RELAY_PROVIDER_ID,
  type CredentialStore,
  type RelayConfig,
} from "#models";
import { log } from "#platform";
import { createGuardedCredentialStore } from "../keys/credentials.ts";
import type { LibraryOptions, ProgramRun } from "./library-options.ts";
import { t } from "../translation.ts";

const folderOf = (userData: string) => join(userData, "harness");
export const credentialsFileOf = (userData: string) => join(folderOf(userData), "credentials.bin");

/** The keys of models, one store for all libraries of this run. */
export function createCredentials({ userData, secureStorage }: ProgramRun): CredentialStore {
  return createGuardedCredentialStore({
    path: credentialsFileOf(userData),
    cipherOf: secureStorage.cipher,
    memoryProviders: [RELAY_PROVIDER_ID],
    messages: {
      unavailable: () => t("secureStorage.unavailable", { context: process.platform }),
      locked: () => t("secureStorage.locked"),
    },
    onDecryptFailure: secureStorage.noteDecryptFailure,
  });
}

/** Where the maker's own models are reached, when there is a backend. */
export function relayOf({ backend }: ProgramRun): RelayConfig | null {
  return backend ? { baseUrl: `${backend.baseUrl}/api/v1`, region: backend.region } : null;
}

/** Access to models, with the settings that all libraries share. */
export function createModels(options: LibraryOptions & { env: NodeJS.ProcessEnv }): ModelRuntime {
  const { userData, credentials, env, fetch } = options;
  const shared = folderOf(userData);
  const relay = relayOf(options);
  return new ModelRuntime(credentials, new PrefsStore(join(shared, "prefs.json")), {
    env,
    fetch,
    modelsStore: new FileModelsStore(join(shared, "models-store.json")),
    ...(relay && { relay }),
    log,
  });
}
