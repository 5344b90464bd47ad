// Lengths are in UTF-16 units.
export const LIBRARY_AGENT_MAX_SKILLS = 32;
export const LIBRARY_AGENT_SKILL_MAX_CONTENT_LENGTH = 20_000;
export const LIBRARY_AGENT_SYSTEM_PROMPT_MAX_LENGTH = 60_000;
export const LIBRARY_AGENT_SKILL_ID_PATTERN = /^[a-z0-9][a-z0-9_-]{0,63}$/;

export const LIBRARY_AGENT_ENTRY_MAX_CHARACTERS = 100_000;
export const LIBRARY_AGENT_OVERVIEW_MAX_CHARACTERS = 100_000;
export const LIBRARY_AGENT_MAX_ENTRIES = 128;
/** The overview and all entry texts of one snapshot together. */
export const LIBRARY_AGENT_TOTAL_SNAPSHOT_MAX_CHARACTERS = 320_000;
