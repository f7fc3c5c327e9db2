import { listSkills, type Skill } from "#engine";
import type { SessionId } from "#harness";
import type { MemoryToolContext } from "#tools";
import { FsService } from "./files/fs-service.ts";
import type { Sandbox } from "./policy/seatbelt.ts";
import { SpillStore } from "./runtime/spill-store.ts";
import { ToolRuntime, type ApprovalChannel, type Guard } from "./runtime/tool-runtime.ts";
import { builtinTools } from "./tools/builtin.ts";
import { loadSkillTool } from "./tools/load-skill.ts";
import { memoryTools } from "./tools/memory.ts";

export interface ToolsetOptions {
  sessionId: SessionId;
  cwd: string;
  mode: () => string;
  /** For commands. */
  env: NodeJS.ProcessEnv;
  /** Null: no search of files. */
  rgPath: string | null;
  /** Where outputs that are too long for the model are kept; null: nowhere. */
  spillDir: string | null;
  /** One more folder that may be written. */
  scratchDir?: string | undefined;
  /** Asked at every call. Without it there are no memory tools. */
  memory?: (() => MemoryToolContext) | undefined;
  skills?: readonly Skill[] | undefined;
  /** Null: whatever needs the user's consent is refused. */
  approvals: ApprovalChannel | null;
  sandbox?: Sandbox;
  guards?: readonly Guard[] | undefined;
}

/** All tools of one session, the same in every mode: the mode decides what a call may do. */
export function createKestrilonTools(options: ToolsetOptions): {
  runtime: ToolRuntime;
  skills: readonly Skill[];
} {
  const { memory, approvals, skills = listSkills(), spillDir, scratchDir } = options;
  const fs = new FsService(options.cwd, scratchDir ? [scratchDir] : []);
  const runtime = new ToolRuntime({
    ...options,
    tools: [
      ...builtinTools(options),
      ...(memory ? memoryTools(memory, { withApprovalGated: approvals !== null }) : []),
      ...(skills.length > 0 ? [loadSkillTool(skills)] : []),
    ],
    cwd: fs.cwd,
    fs,
    spill: spillDir ? new SpillStore(spillDir) : null,
  });
  return { runtime, skills };
}
