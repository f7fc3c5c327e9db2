import { tmpdir } from "node:os";
import { join } from "node:path";
import type { AgentEngine } from "#engine";
import {
  createPipelineEngine,
  MemoryCredentialStore,
  ModelRuntime,
  PrefsStore,
  type CallPolicy,
  type RuntimeOptions,
} from "#models";
import type { StandInVendor } from "./stand-in-vendor.ts";

/** A key that every test vendor is known by; it must show up nowhere else. */
export const TEST_KEY = "sk-stand-in-0123456789";

/** Model access whose vendors, DeepSeek with a key, are all the stand-in. */
export function runtimeOn(
  vendor: StandInVendor,
  {
    folder = join(tmpdir(), "no-such-folder"),
    ...options
  }: RuntimeOptions & { folder?: string } = {},
): ModelRuntime {
  return new ModelRuntime(new MemoryCredentialStore(), new PrefsStore(join(folder, "prefs.json")), {
    env: { DEEPSEEK_API_KEY: TEST_KEY },
    fetch: vendor.fetch,
    ...options,
  });
}

/** The pipeline's engine, which the stand-in answers; it retries without waiting. */
export function engineOn(
  vendor: StandInVendor,
  { model = "deepseek/deepseek-flash", ...policy }: Partial<CallPolicy> & { model?: string } = {},
): AgentEngine {
  const { models } = runtimeOn(vendor);
  const [provider = "", id = ""] = model.split("/");
  return createPipelineEngine({
    models,
    model: models.getModel(provider, id)!,
    policy: { baseDelayMs: 0, ...policy },
    sleep: () => Promise.resolve(),
  });
}
