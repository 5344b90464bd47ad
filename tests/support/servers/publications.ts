// Content for the `seed` of the stand-in's marketplace and plaza.
import type { SkillContent } from "../../../preview/official-service/skills";
import type { TeamContent } from "../../../preview/official-service/teams";

export const PASSWORD = "correct horse";

/**
 * The body follows from the title unless given: "文风" gets "文风的正文".
 */
export function publishedSkill(title: string, content = `${title}的正文`): SkillContent {
  const classes = { kind: "style", library_type: "long", stage_id: "draft" };
  return { type: "skill", title, overview: "", content, ...classes };
}

/**
 * By default the library has one entry, "开场", with the body "正文 0".
 */
export function publishedLibrary(
  title: string,
  entryTitles: readonly string[] = ["开场"],
  kind = "general",
): SkillContent {
  // Bodies are numbered by position from 0, so two entries with equal titles still differ in text.
  // The inner title hides the library's.
  const entries = entryTitles.map((title, at) => ({
    title,
    stage_id: "draft",
    body: `正文 ${at}`,
  }));
  return {
    type: "library",
    title,
    overview: `${title}的简介`,
    kind,
    library_type: "long",
    entries,
  };
}

/**
 * Accepts whatever has an id, such as stored publications, and keeps only the ids, in the given
 * order.
 */
export function publishedGroup(title: string, members: readonly { id: string }[]): SkillContent {
  return { type: "group", title, overview: "", memberIds: members.map(({ id }) => id) };
}

/** A team for short stories with the one member "审稿". */
export function publishedTeam(title: string, memberChanges: object = {}): TeamContent {
  const texts = { name: "审稿", description: "审读正文", systemPrompt: "你是审稿人。" };
  // The changes are spread last, so { enabled: false } switches the member off and { id: "other" }
  // replaces its id.
  const subagents = [{ id: "reviewer", ...texts, enabled: true, ...memberChanges }];
  const team = { workspaceType: "short", teams: [{ parentAgentId: "short", subagents }] };
  return { title, overview: "", workspace_type: "short", team };
}
