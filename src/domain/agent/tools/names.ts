/** What a writing agent can do with a work. */
export const WRITING_AGENT_TOOL_NAMES = [
  "read",
  "create",
  "edit",
  "list",
  "delete",
  "query_linked_material_entries",
  "load_skill",
  "propose_continuity_commit",
  "ask_user_question",
] as const;
export type WritingAgentToolName = (typeof WRITING_AGENT_TOOL_NAMES)[number];

/** What a library manager can do with its libraries. */
const LIBRARY_MANAGEMENT_TOOL_NAMES = [
  "list_skill_entries",
  "read_skill_entry",
  "search_skill_entries",
  "create_skill_entry",
  "edit_skill_entry",
  "edit_skill_library_overview",
  "list_material_entries",
  "read_material_entry",
  "search_material_entries",
  "create_material_entry",
  "edit_material_entry",
  "edit_material_library_overview",
] as const;

export const SPAWN_SUBAGENT_TOOL_NAME = "spawn_subagent";

export const WEB_SEARCH_TOOL_NAME = "web_search";
export const WEB_FETCH_TOOL_NAME = "web_fetch";
export const WEB_TOOL_NAMES: ReadonlySet<string> = new Set([
  WEB_SEARCH_TOOL_NAME,
  WEB_FETCH_TOOL_NAME,
]);

export function isWebToolName(name: string): boolean {
  return WEB_TOOL_NAMES.has(name);
}

/** The tools whose calls a run reports. */
export const WRITING_AGENT_EVENT_TOOL_NAMES = [
  ...WRITING_AGENT_TOOL_NAMES,
  SPAWN_SUBAGENT_TOOL_NAME,
  ...LIBRARY_MANAGEMENT_TOOL_NAMES,
  WEB_SEARCH_TOOL_NAME,
  WEB_FETCH_TOOL_NAME,
] as const;
