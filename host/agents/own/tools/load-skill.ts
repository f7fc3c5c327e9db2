import { z } from "zod";
import type { Skill } from "#engine";
import { shorten } from "#text";
import { defineTool, failure, type ToolDefinition } from "../runtime/tool.ts";

/** Hands the model the whole text of a skill. `skills` may not be empty. */
export function loadSkillTool(skills: readonly Skill[]): ToolDefinition {
  const list = skills.map(({ name, description }) => `${name}(${shorten(description, 40)}…)`);
  return defineTool({
    name: "load_skill",
    description: `加载一个 Kestrilon 技能的完整指引,加载后按它来做。可用技能:${list.join(";")}。`,
    input: z.object({ name: z.enum(skills.map(({ name }) => name)).describe("技能名") }),
    access: "skill",
    concurrency: "parallel",
    async execute({ name }) {
      const skill = skills.find((known) => known.name === name);
      if (!skill) return failure(`没有这个技能:${name}`);
      return { output: `# 技能:${name}\n\n${skill.body.trim()}` };
    },
  });
}
