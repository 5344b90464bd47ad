/*
 * Checks and combines the settings of the library agents as pure functions, which the settings
 * screen calls before it saves. A draft goes through `draftWarning` first, then takes its domain's
 * place among the stored profiles, and the whole is checked against the schema. The caller gets
 * either settings ready to save or a warning to show, never both. Restoring defaults takes the
 * built-in profiles as its base instead, so it also works when nothing is stored.
 */
import { DEFAULT_LIBRARY_AGENT_SETTINGS } from "@/domain/catalog/agent/defaults";
import {
  type LibraryAgentProfile,
  type LibraryAgentSettings,
  LibraryAgentSettingsSchema,
  type LibraryAgentSkill,
} from "@/domain/catalog/agent/settings";
import type { CatalogDomain } from "@/domain/catalog/kinds";
import { safeParse } from "@/domain/core/schema";
import { LIBRARY_WORDS } from "@/ui/libraries/choices";

export function libraryAgentTitle(domain: CatalogDomain): string {
  return `${LIBRARY_WORDS[domain].noun}库管理智能体`;
}

/** The settings to save, with the draft in place of its domain's profile, or why there are none. */
export function settingsWithDraft(
  stored: LibraryAgentSettings,
  draft: LibraryAgentProfile,
): { readonly settings: LibraryAgentSettings } | { readonly warning: string } {
  const warning = draftWarning(draft);
  if (warning !== null) return { warning };
  // Replaces in place and keeps the order. A draft whose domain has no stored agent is not added.
  const agents = stored.agents.map((agent) => (agent.domain === draft.domain ? draft : agent));
  const checked = safeParse(LibraryAgentSettingsSchema, { agents });
  return checked.success
    ? { settings: checked.output }
    : { warning: "请检查提示词和技能内容的长度，每条方法技能正文最多 20,000 字符。" };
}

function draftWarning({ domain, systemPrompt, readAccess }: LibraryAgentProfile): string | null {
  if (systemPrompt.trim() === "") return `${libraryAgentTitle(domain)}的系统提示词不能为空`;
  const names = new Set<string>();
  for (const skill of readAccess.skills) {
    // Names are compared trimmed but case-sensitively: "a" and "a " count as duplicates, "a" and
    // "A" do not. The trimmed name serves only the checks; the draft keeps its own spelling.
    const name = skill.name.trim();
    if (name === "") return "每条技能的名称不能为空";
    if (skill.content.trim() === "") return `技能「${name}」的正文不能为空`;
    if (names.has(name)) return `技能名称「${name}」重复`;
    names.add(name);
  }
  return null;
}

/** The other domain keeps its stored profile, if there is one. */
export function settingsWithDefaults(
  stored: LibraryAgentSettings | null,
  domain: CatalogDomain,
): LibraryAgentSettings {
  // Walks the built-in agents, not the stored ones, so each built-in domain has a profile in the
  // result even if `stored` is null or lacks it.
  const agents = DEFAULT_LIBRARY_AGENT_SETTINGS.agents.map((builtIn) =>
    builtIn.domain === domain ? builtIn : (profileOf(stored, builtIn.domain) ?? builtIn),
  );
  return { agents };
}

export function profileOf(settings: LibraryAgentSettings | null, domain: CatalogDomain) {
  return settings?.agents.find((agent) => agent.domain === domain);
}

/** Compares what the author can edit. */
export function sameProfile(a: LibraryAgentProfile, b: LibraryAgentProfile): boolean {
  const { skills } = b.readAccess;
  // Order counts: the same two skills swapped make a different profile. The length check comes
  // first, since `every` would accept a list that is merely the beginning of the other.
  return (
    a.systemPrompt === b.systemPrompt &&
    a.readAccess.skills.length === skills.length &&
    a.readAccess.skills.every((skill, index) => sameSkill(skill, skills[index]))
  );
}

function sameSkill(a: LibraryAgentSkill, b: LibraryAgentSkill | undefined): boolean {
  return (["id", "name", "description", "content"] as const).every((key) => a[key] === b?.[key]);
}
