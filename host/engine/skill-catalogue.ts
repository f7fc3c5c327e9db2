import { loadSkillMarkdown, SKILL_NAMES } from "./skills.ts";

export type Skill = { name: string; description: string; body: string };

const FRONT_MATTER = /^---\r?\n(?:([\s\S]*?)\r?\n)??---(?:\r?\n|$)/;

/** The fields of a skill's front matter and the text after it. */
export function parseSkillMarkdown(markdown: string): {
  fields: Record<string, string>;
  body: string;
} {
  const [block = "", lines = ""] = FRONT_MATTER.exec(markdown) ?? [];
  const fields: Record<string, string> = {};
  for (const line of lines.split("\n")) {
    const [, key, value] = /^([\w-]+):(.*)$/.exec(line.trim()) ?? [];
    if (key) fields[key] = value!.trim();
  }
  return { fields, body: markdown.slice(block.length) };
}

/** The skills that users and agents may call up. */
export function listSkills(): Skill[] {
  return SKILL_NAMES.flatMap((name) => {
    const { fields, body } = parseSkillMarkdown(loadSkillMarkdown(name));
    if (fields["user-invocable"] === "false") return [];
    return { name: fields.name || name, description: fields.description ?? "", body };
  });
}
