import { cpSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { KNOWLEDGE_TITLE, MEMORY_TOOL_NAMES, PERSONAL_INFO_TITLE } from "#memory-tools";
import { AssetResultStrict } from "#model-results";
import { EXTRACTED_RELATIONS } from "#vocabulary";
import {
  createSkillLoader,
  INLINE_SKILLS,
  listSkills,
  loadSkillMarkdown,
  parseSkillMarkdown,
  SKILL_NAMES,
  SKILLS_DIR,
} from "./index.ts";

test("the built-in copies are the skill files; `vitest -u` writes them anew", async () => {
  const files = SKILL_NAMES.map((name) => [name, loadSkillMarkdown(name)]);
  const copies = `${JSON.stringify(Object.fromEntries(files), null, 2)}\n`;
  await expect(copies).toMatchFileSnapshot("./built-in-skills.json");
});

test("an edited skill is read at once; without its file the built-in copy answers", () => {
  const folder = mkdtempSync(join(tmpdir(), "skills-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  cpSync(SKILLS_DIR, folder, { recursive: true });
  expect(loadSkillMarkdown("chat", folder)).toBe(INLINE_SKILLS.chat);
  writeFileSync(join(folder, "chat/SKILL.md"), "改过了");
  expect(loadSkillMarkdown("chat", folder)).toBe("改过了");
  rmSync(join(folder, "chat"), { recursive: true });
  expect(loadSkillMarkdown("chat", folder)).toBe(INLINE_SKILLS.chat);
  expect(() => loadSkillMarkdown("poetry", folder)).toThrow("ENOENT");
  expect(() => loadSkillMarkdown("../skills/chat")).toThrow("Not the name of a skill");
});

test("users are offered the skills for conversations, not those of the pipeline", () => {
  const skills = listSkills();
  expect(skills.map(({ name }) => name)).toEqual(["brain", "chat"]);
  for (const { description, body } of skills) {
    expect(description).not.toBe("");
    expect(body.trimStart()).toMatch(/^## 角色/);
  }
});

test.each([
  ["---\r\nname: a\r\nuser-invocable: false\r\n---\r\nbody\n---\n", "a", "body\n---\n"],
  ["---\n---\nbody\n---\n", undefined, "body\n---\n"],
  ["body\n---\nname: a\n---\n", undefined, "body\n---\nname: a\n---\n"],
])("front matter of %j", (markdown, name, body) => {
  const parsed = parseSkillMarkdown(markdown);
  expect([parsed.fields.name, parsed.body]).toEqual([name, body]);
});

test("a stage is instructed by its skill's body and the sections of the moment", () => {
  const { systemFor } = createSkillLoader();
  const body = systemFor("extract");
  expect(body).toMatch(/^## 角色\n/);
  expect(systemFor("extract", {})).toBe(body);
  expect(systemFor("extract", { 用户档案: "林遥" })).toBe(`${body}\n\n## 用户档案\n\n林遥`);

  const log = vi.spyOn(console, "error").mockImplementation(() => {});
  expect(systemFor("polish" as "extract")).toBe("");
  expect(log).toHaveBeenCalledOnce();
  log.mockRestore();
});

test("the example that extraction learns from obeys its own rules", () => {
  const body = createSkillLoader().systemFor("extract");
  const source = [...body.matchAll(/^> (.+)$/gm)].map((line) => line[1]).join("\n");
  const example = AssetResultStrict.parse(JSON.parse(/```json\n([\s\S]+?)```/.exec(body)![1]!));

  const { assets, edges, memory_events: events, dictionary } = example;
  for (const { quote } of [...assets, ...edges, ...events].flatMap((item) => item.evidence)) {
    expect(source).toContain(quote);
  }
  const ids = assets.map(({ id }) => id);
  const references = [
    ...edges.flatMap(({ from, to }) => [from, to]),
    ...events.flatMap(({ participants }) => participants),
    ...dictionary.flatMap(({ targetRef }) => targetRef ?? []),
  ];
  expect(references.filter((reference) => !ids.includes(reference))).toEqual([]);
  for (const asset of assets) {
    expect(asset.name.length).toBeLessThanOrEqual(8);
    expect(asset.evidence).not.toEqual([]);
    expect(asset.classification !== undefined).toBe(asset.assetClass !== "entity");
  }
});

test("skills name only what exists", () => {
  const extract = loadSkillMarkdown("knowledge-extract");
  expect(EXTRACTED_RELATIONS.filter((name) => !extract.includes(`\`${name}\``))).toEqual([]);
  for (const name of ["brain", "chat"]) {
    const skill = loadSkillMarkdown(name);
    expect(skill).toContain(KNOWLEDGE_TITLE);
    expect(skill).toContain(PERSONAL_INFO_TITLE);
    const called = skill.match(/`[a-z]+_[a-z_]+`/g)!.map((word) => word.slice(1, -1));
    const values = ["source_lookup", "user_view", "not_user_stance"];
    expect(called.filter((word) => ![...MEMORY_TOOL_NAMES, ...values].includes(word))).toEqual([]);
  }
});
