/*
 * Joins the default prompts and skills into one profile for each of the two library agents, and
 * wraps the profiles as the default settings.
 */
import type { CatalogDomain } from "@/domain/catalog/kinds";
import {
  DEFAULT_MATERIAL_LIBRARY_AGENT_SYSTEM_PROMPT,
  DEFAULT_SKILL_LIBRARY_AGENT_SYSTEM_PROMPT,
} from "./default-prompts";
import {
  DEFAULT_MATERIAL_LIBRARY_AGENT_SKILLS,
  DEFAULT_SKILL_LIBRARY_AGENT_SKILLS,
} from "./default-skills";
import type { LibraryAgentProfile, LibraryAgentReadAccess, LibraryAgentSettings } from "./settings";

/**
 * The record type makes the compiler demand an entry for every catalog domain. The profile list
 * below has no such check, so a new domain must be added there by hand.
 */
const DEFAULT_LIBRARY_AGENT_READ_ACCESS: Readonly<Record<CatalogDomain, LibraryAgentReadAccess>> = {
  material: { skills: DEFAULT_MATERIAL_LIBRARY_AGENT_SKILLS },
  skill: { skills: DEFAULT_SKILL_LIBRARY_AGENT_SKILLS },
};

/**
 * Each profile gets its own copy of the skill array, but the skill objects inside are still shared
 * with the defaults.
 */
export const DEFAULT_LIBRARY_AGENT_PROFILES: readonly LibraryAgentProfile[] = [
  {
    domain: "material",
    label: "素材库管理智能体",
    description: "创建、修改、检索和整理当前素材库，维护条目名称、使用说明与库介绍。",
    systemPrompt: DEFAULT_MATERIAL_LIBRARY_AGENT_SYSTEM_PROMPT,
    readAccess: { skills: [...DEFAULT_LIBRARY_AGENT_READ_ACCESS.material.skills] },
  },
  {
    domain: "skill",
    label: "技能库管理智能体",
    description: "创建、修改和管理可复用写作技能，维护方法步骤、使用说明与技能库索引。",
    systemPrompt: DEFAULT_SKILL_LIBRARY_AGENT_SYSTEM_PROMPT,
    readAccess: { skills: [...DEFAULT_LIBRARY_AGENT_READ_ACCESS.skill.skills] },
  },
];

export const DEFAULT_LIBRARY_AGENT_SETTINGS: LibraryAgentSettings = {
  agents: DEFAULT_LIBRARY_AGENT_PROFILES,
};
