/** What the agent of a short story or a script is offered. */
export const BOOK_TOOLS = [
  "read",
  "create",
  "edit",
  "delete",
  "query_linked_material_entries",
  "load_skill",
  "ask_user_question",
] as const;

/** What the agent of a novel is offered. */
export const LONG_TOOLS = [
  "list",
  "read",
  "create",
  "edit",
  "delete",
  "query_linked_material_entries",
  "load_skill",
  "propose_continuity_commit",
  "ask_user_question",
] as const;

/** What a writing agent can do with a work. A tool that no agent is offered doesn't compile here. */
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
] as const satisfies readonly (typeof BOOK_TOOLS | typeof LONG_TOOLS)[number][];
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

/** All tools of a run, its library managers' included. */
export const WRITING_AGENT_EVENT_TOOL_NAMES = [
  ...WRITING_AGENT_TOOL_NAMES,
  SPAWN_SUBAGENT_TOOL_NAME,
  ...LIBRARY_MANAGEMENT_TOOL_NAMES,
  WEB_SEARCH_TOOL_NAME,
  WEB_FETCH_TOOL_NAME,
] as const;

/** What a call does. "write" changes the work; "library-write" changes a library. */
export type AgentToolKind =
  "read" | "write" | "material" | "skill" | "web" | "library-read" | "library-write" | "other";

interface AgentToolTraits {
  readonly kind: AgentToolKind;
  /** What the author reads of a call. */
  readonly label?: string;
  /** What the author reads while it is the last of a running group. */
  readonly activity?: string;
}

/** All that depends on a tool's name, such as what a member may call and which calls must wait. */
const AGENT_TOOLS: Record<(typeof WRITING_AGENT_EVENT_TOOL_NAMES)[number], AgentToolTraits> = {
  read: { kind: "read", label: "读取对象正文", activity: "读取文件" },
  list: { kind: "read", label: "列出范围细节", activity: "列出范围" },
  create: { kind: "write", activity: "创建文件" },
  edit: { kind: "write", activity: "修改内容" },
  delete: { kind: "write", activity: "删除对象" },
  propose_continuity_commit: { kind: "write", activity: "提交连续性" },
  query_linked_material_entries: {
    kind: "material",
    label: "查询关联素材",
    activity: "查询素材",
  },
  load_skill: { kind: "skill", label: "加载技能", activity: "加载技能" },
  ask_user_question: { kind: "other", label: "询问用户", activity: "询问用户" },
  spawn_subagent: { kind: "other" },
  web_search: { kind: "web", activity: "联网搜索" },
  web_fetch: { kind: "web", activity: "读取网页" },
  list_skill_entries: { kind: "library-read" },
  read_skill_entry: { kind: "library-read" },
  search_skill_entries: { kind: "library-read" },
  create_skill_entry: { kind: "library-write" },
  edit_skill_entry: { kind: "library-write" },
  edit_skill_library_overview: { kind: "library-write" },
  list_material_entries: { kind: "library-read" },
  read_material_entry: { kind: "library-read" },
  search_material_entries: { kind: "library-read" },
  create_material_entry: { kind: "library-write" },
  edit_material_entry: { kind: "library-write" },
  edit_material_library_overview: { kind: "library-write" },
};

const TRAITS_BY_NAME: ReadonlyMap<string, AgentToolTraits> = new Map(Object.entries(AGENT_TOOLS));
const UNKNOWN_TOOL: AgentToolTraits = { kind: "other" };

/** A stored call can have any name: models make some up, and other versions have other tools. */
export function agentToolTraits(name: string): AgentToolTraits {
  return TRAITS_BY_NAME.get(name) ?? UNKNOWN_TOOL;
}

export function agentToolsOfKind(...kinds: readonly AgentToolKind[]): ReadonlySet<string> {
  return new Set(
    [...TRAITS_BY_NAME].flatMap(([name, { kind }]) => (kinds.includes(kind) ? name : [])),
  );
}

const UNCHANGING_NAME =
  /^(?:answer|ask|check|done|fetch|final_|find|finish$|get|list|load|open|query|read|reply|respond|search|show|think|view)/i;

/** Whether a call wants to change a work or a library, as one of a made-up tool mostly does. */
export function isChangingTool(name: string): boolean {
  const traits = TRAITS_BY_NAME.get(name);
  if (!traits) return !UNCHANGING_NAME.test(name);
  return traits.kind === "write" || traits.kind === "library-write";
}

export function isWebToolName(name: string): boolean {
  return agentToolTraits(name).kind === "web";
}
