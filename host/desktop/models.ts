import { log } from "#platform";
import { join } from "node:path";
import { FileModelsStore, MemoryCredentialStore, ModelRuntime, PrefsStore } from "#models";

/**
 * Access to models, with the settings that all libraries share. Keys come from the environment;
 * others last for this run only, since nothing writes them in the clear.
 */
export function createModels(userData: string): ModelRuntime {
  const shared = join(userData, "harness");
  return new ModelRuntime(new MemoryCredentialStore(), new PrefsStore(join(shared, "prefs.json")), {
    env: process.env,
    modelsStore: new FileModelsStore(join(shared, "models-store.json")),
    log,
  });
}
