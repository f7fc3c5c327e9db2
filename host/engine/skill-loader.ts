import { parseSkillMarkdown } from "./skill-catalogue.ts";
import { loadSkillMarkdown, type SkillName } from "./skills.ts";

/** The skill that instructs each stage of the pipeline. */
export const STAGE_SKILL = {
  extract: "knowledge-extract",
  consolidate: "ingest-consolidate",
} as const satisfies Record<string, SkillName>;
export type Stage = keyof typeof STAGE_SKILL;

/** Whatever follows this mark is for the skill's readers, not for the model. */
const FOOTER = "<!-- BEGIN kestrilon-core/skill-footer";

/** The system text of a stage; `extra` maps the titles of further sections to their texts. */
function systemFor(stage: Stage, extra?: Readonly<Record<string, string>>): string {
  const body = bodyOf(stage);
  if (!extra) return body;
  const sections = Object.entries(extra).map(([title, text]) => `## ${title}\n\n${text}`);
  return [body, ...sections].join("\n\n");
}

function bodyOf(stage: Stage): string {
  try {
    const { body } = parseSkillMarkdown(loadSkillMarkdown(STAGE_SKILL[stage]));
    return body.split(FOOTER, 1)[0]!.trim();
  } catch (error) {
    console.error(`[skill-loader] failed to load skill for stage '${stage}':`, error);
    return "";
  }
}

export function createSkillLoader() {
  return {
    systemFor,
    /** Nothing is kept: every call reads the skill anew. */
    reload(): void {},
  };
}
