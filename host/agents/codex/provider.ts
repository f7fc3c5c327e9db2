import type { AgentEngine } from "#engine";
import type { ModeInfo, ModelCatalog } from "#harness";
import {
  detectAgent,
  inOwnFolder,
  type AgentDetection,
  type AgentProvider,
  type CodingAgentOptions,
  type EngineRequest,
  type ProviderOpenContext,
  type ProviderSession,
} from "#sessions";
import { codexCatalogue } from "./catalogue.ts";
import { requireInstalled } from "./child.ts";
import { createCodexEngine } from "./engine.ts";
import { CODEX_DEFAULT_MODE, codexModes } from "./modes.ts";
import { CodexSession } from "./session.ts";

/** The Codex that the user has installed, with the user's own sign-in. */
export class CodexProvider implements AgentProvider {
  readonly name = "codex";
  readonly defaultModeId = CODEX_DEFAULT_MODE;
  readonly #options: CodingAgentOptions;

  constructor(options: CodingAgentOptions) {
    this.#options = options;
  }

  get modes(): ModeInfo[] {
    return codexModes();
  }

  detect(): Promise<AgentDetection> {
    return detectAgent(this.name, this.#options);
  }

  async models(): Promise<ModelCatalog> {
    return codexCatalogue(await requireInstalled(this.#options));
  }

  engine(request: EngineRequest): AgentEngine {
    return createCodexEngine({ ...this.#inOwnFolder, ...request });
  }

  async open(context: ProviderOpenContext): Promise<ProviderSession> {
    const options = context.header.cwdManaged ? this.#inOwnFolder : this.#options;
    return new CodexSession(context, await requireInstalled(options));
  }

  get #inOwnFolder(): CodingAgentOptions {
    return { ...this.#options, env: inOwnFolder(this.#options.env) };
  }
}
