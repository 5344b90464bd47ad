/*
 * Builds the tool that answers with the text of one attached skill. The builder keeps the skills
 * whose titles appear in the profile's read access; a call matches the cleaned name against these
 * and returns the content if exactly one fits. Several matches or none lead to a list of the
 * readable skills, from which the model can try again. The other attached skills serve only to
 * explain a miss.
 */
import type { AttachedSkill } from "@/agent/library/run-spec";
import type { AgentTool } from "@/agent/loop/tool";
import { LOAD_SKILL_TOOL_DESCRIPTION } from "@/agent/writing/prompts/tool-texts";
import { loadSkillParameters } from "@/agent/writing/tools/resources";
import {
  bookResourceEntryShortName,
  bookSkillLibraryTitle,
  matchByTiers,
} from "@/domain/catalog/resource-titles";
import { defineTool } from "./definition";
import type { LibraryToolSpec } from "./scope";
import { phrase } from "./wording";

export function buildLoadSkillTool({ profile, attachedSkills = [] }: LibraryToolSpec): AgentTool {
  // Access goes by title and not by id, so attached skills that share a permitted title are all
  // readable.
  const names = new Set(profile.readAccess.skills.map(({ name }) => name));
  const readable = attachedSkills.filter(({ title }) => names.has(title));
  return defineTool({
    name: "load_skill",
    label: "加载技能",
    description: LOAD_SKILL_TOOL_DESCRIPTION,
    parameters: loadSkillParameters,
    run: ({ name }) => loadSkill(name, readable, attachedSkills),
  });
}

function loadSkill(
  name: string,
  readable: readonly AttachedSkill[],
  attached: readonly AttachedSkill[],
): string {
  const query = normalizeLoadSkillName(name);
  const matches = matchingSkills(readable, query);
  const [skill, another] = matches;
  if (skill && !another) return `【技能：${skill.title}】\n\n${skill.content}`;
  if (another) {
    return [
      `名称「${query}」匹配到多个可读取技能，请改用完整标题或更具体的短名：`,
      ...matches.map(formatSkillListLine),
      "",
      skillList(readable),
    ].join("\n");
  }
  // Nothing readable matched, so what matches here lies outside the read access. Only titles are
  // kept, and the content isn't given out.
  const outOfScope = matchingSkills(attached, query).map(({ title }) => title);
  // A name that was nothing but a bracketed kind leaves an empty query; the message then quotes
  // the name as it was given.
  const miss =
    outOfScope.length > 0
      ? `找到同名已附加技能「${outOfScope.join("、")}」，但不在当前智能体读取范围内。`
      : `没有找到可读取的同名已附加技能（查询：${query || name.trim() || "(空)"}）。`;
  return `${miss}\n${skillList(readable)}`;
}

/** Models copy a title from the list together with its "[kind]". */
function normalizeLoadSkillName(name: string): string {
  // `Dialogue [style]` becomes `Dialogue`. Brackets are removed only at the end, so `[A] Dialogue`
  // stays whole.
  return name.replace(/\[[^\]]+\]\s*$/, "").trim();
}

function matchingSkills(skills: readonly AttachedSkill[], query: string): readonly AttachedSkill[] {
  // Each title includes the empty string, so without this the last test below would match all
  // skills.
  if (query === "") return [];
  return matchByTiers(skills, [
    ({ title }) => title === query,
    ({ id }) => id === query,
    ({ title }) => bookResourceEntryShortName(title) === query,
    ({ title }) => bookSkillLibraryTitle(title) === query,
    ({ title }) => title.includes(query),
  ]);
}

function skillList(skills: readonly AttachedSkill[]): string {
  if (skills.length === 0) return "当前没有可读取的已附加技能。";
  return ["当前可读取的已附加技能：", ...skills.map(formatSkillListLine)].join("\n");
}

function formatSkillListLine({ title, kind }: AttachedSkill): string {
  const shortName = bookResourceEntryShortName(title);
  return phrase(
    `- ${title}`,
    shortName !== title && `（短名：${shortName}）`,
    kind && ` [${kind}]`,
  );
}
