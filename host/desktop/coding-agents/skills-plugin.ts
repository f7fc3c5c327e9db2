import { dirname, join } from "node:path";
import { mkdirPrivate, removeSyncWhenFree, writeFilePrivate } from "#disk";
import { INLINE_SKILLS, parseSkillMarkdown, SKILL_NAMES } from "#engine";
import { KESTRILON_PLUGIN_NAME } from "#sessions";

const DESCRIPTION = "Kestrilon 记忆技能:brain(以我的口吻对外输出)/ chat(陪我把想法想清楚)";

/**
 * Lays out the skills that users may call up as a plugin for the coding agents, and returns its folder.
 * It is written whole, so a skill that an update has dropped leaves nothing behind.
 */
export function writeKestrilonPlugin(userData: string, version: string): string {
  const folder = join(userData, "kestrilon-plugin");
  const write = (path: string, text: string) => {
    mkdirPrivate(dirname(join(folder, path)));
    writeFilePrivate(join(folder, path), text);
  };
  // A link at this place is removed, never followed.
  removeSyncWhenFree(folder);
  const manifest = { name: KESTRILON_PLUGIN_NAME, version, description: DESCRIPTION };
  write(".claude-plugin/plugin.json", `${JSON.stringify(manifest, null, 2)}\n`);
  for (const name of SKILL_NAMES) {
    const markdown = INLINE_SKILLS[name];
    const isInvocable = parseSkillMarkdown(markdown).fields["user-invocable"] !== "false";
    if (isInvocable) write(`skills/${name}/SKILL.md`, markdown);
  }
  return folder;
}
