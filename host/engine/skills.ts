import { readFileSync } from "node:fs";
import { join } from "node:path";
import builtIn from "./built-in-skills.json" with { type: "json" };

/** The instruction texts for models that the program ships; the first two serve the pipeline only. */
export const SKILL_NAMES = ["knowledge-extract", "ingest-consolidate", "brain", "chat"] as const;
export type SkillName = (typeof SKILL_NAMES)[number];

/** One folder per skill with its SKILL.md: the place to edit them. */
export const SKILLS_DIR = join(import.meta.dirname, "skills");

/** Copies for a program without that folder; a test writes and compares them. */
export const INLINE_SKILLS: Readonly<Record<SkillName, string>> = builtIn;

/**
 * The whole text of a skill file, front matter included. It is read anew on every call, so that an
 * edited skill takes effect at once.
 */
export function loadSkillMarkdown(skill: string, folder = SKILLS_DIR): string {
  // The name becomes a path, and models choose it.
  if (!/^[a-z\d-]+$/i.test(skill)) throw new Error(`Not the name of a skill: ${skill}`);
  try {
    return readFileSync(join(folder, skill, "SKILL.md"), "utf8");
  } catch (error) {
    if (Object.hasOwn(INLINE_SKILLS, skill)) return INLINE_SKILLS[skill as SkillName];
    throw error;
  }
}
