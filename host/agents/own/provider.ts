import type { ModeInfo, ModelCatalog, RuntimeCapabilities } from "#harness";
import { defineMessages, messages } from "#language";
import { CLIENT_VERSION } from "#models";
import type {
  AgentDetection,
  AgentProvider,
  ProviderOpenContext,
  ProviderSession,
} from "#sessions";
import type { KestrilonOptions } from "./options.ts";
import { MODE_DESCRIPTIONS, MODE_TEXT, SANDBOX_MODES } from "./policy/modes.ts";
import { seatbeltSandbox, type Sandbox } from "./policy/seatbelt.ts";
import { KestrilonSession } from "./session.ts";

const providerText = defineMessages(
  { noKey: "还没配置任何模型 API key(设置 → 模型接入)" },
  { noKey: "No model API key configured yet (Settings → Model access)" },
);

/** The program's own agent: one for each open library. */
export class KestrilonProvider implements AgentProvider {
  readonly name = "kestrilon";
  readonly defaultModeId = "workspace-write";
  readonly #options: KestrilonOptions;
  /** One for all sessions, so that it is tried only once. */
  readonly #sandbox: Sandbox;

  constructor(options: KestrilonOptions) {
    this.#options = options;
    this.#sandbox = options.sandbox ?? seatbeltSandbox();
  }

  get modes(): ModeInfo[] {
    const [labels, descriptions] = [messages(MODE_TEXT), messages(MODE_DESCRIPTIONS)];
    return SANDBOX_MODES.map((id) => ({
      id,
      label: labels[id],
      description: descriptions[id],
      ...(id === "full-access" && { tone: "danger" as const }),
    }));
  }

  async detect(): Promise<AgentDetection> {
    const providers = await this.#options.runtime.listProviders();
    const available = providers.some(({ configured }) => configured);
    return {
      name: this.name,
      available,
      path: null,
      version: CLIENT_VERSION,
      error: available ? null : messages(providerText).noKey,
    };
  }

  async capabilities(): Promise<RuntimeCapabilities> {
    return {
      filesystem: true,
      shell: true,
      approval: true,
      sandboxModes: this.#sandbox.enforced ? [...SANDBOX_MODES] : ["full-access"],
    };
  }

  models(): Promise<ModelCatalog> {
    return this.#options.runtime.catalog();
  }

  async open(context: ProviderOpenContext): Promise<ProviderSession> {
    return new KestrilonSession(context, { ...this.#options, sandbox: this.#sandbox });
  }
}
