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
import { claudeCatalogue } from "./catalogue.ts";
import { createClaudeEngine } from "./engine.ts";
import { CLAUDE_DEFAULT_MODE, claudeModes } from "./modes.ts";
import { withExecutable } from "./process.ts";
import { ClaudeSession } from "./session.ts";

/** The Claude Code that the user has installed, with the user's own sign-in. */
export class ClaudeProvider implements AgentProvider {
  readonly name = "claude";
  readonly defaultModeId = CLAUDE_DEFAULT_MODE;
  readonly #options: CodingAgentOptions;

  constructor(options: CodingAgentOptions) {
    this.#options = options;
  }

  get modes(): ModeInfo[] {
    return claudeModes();
  }

  detect(): Promise<AgentDetection> {
    return detectAgent(this.name, this.#options);
  }

  models(): Promise<ModelCatalog> {
    return claudeCatalogue(this.#options);
  }

  engine(request: EngineRequest): AgentEngine {
    return createClaudeEngine({ ...this.#inOwnFolder, ...request });
  }

  async open(context: ProviderOpenContext): Promise<ProviderSession> {
    const options = context.header.cwdManaged ? this.#inOwnFolder : this.#options;
    return new ClaudeSession(context, await withExecutable(options));
  }

  get #inOwnFolder(): CodingAgentOptions {
    return { ...this.#options, env: inOwnFolder(this.#options.env) };
  }
}
