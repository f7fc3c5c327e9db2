import type { Skill } from "#engine";
import type { CallPolicy, ModelRuntime } from "#models";
import type { MemoryToolContext } from "#tools";
import type { Sandbox } from "./policy/seatbelt.ts";
import type { Guard } from "./runtime/tool-runtime.ts";

export interface KestrilonOptions {
  runtime: ModelRuntime;
  /** For commands; the program's own unless given. */
  env?: NodeJS.ProcessEnv;
  /** The search program; null for none, left out for the one that comes with this program. */
  rgPath?: string | null;
  /** The library, without a session. Left out, there are no memory tools. */
  memory?: MemoryToolContext;
  paths?: {
    /** Keeps outputs that are too long for the model. */
    spillDir: string;
    /** One more folder that may be written. */
    scratchDir: string;
  };
  skills?: readonly Skill[];
  guards?: readonly Guard[];
  /** Retries and time limits of the model calls. */
  policy?: Partial<CallPolicy>;
  /** In place of the prompt's rules about the memory. */
  preamble?: string;
  sandbox?: Sandbox;
  newId?: () => string;
}
