import type { WritingAgentRunContext } from "@/agent/writing/run-context";
import { refuse, trimmedOrRefuse } from "@/agent/writing/tools/execution";
import { type WritingAgentTarget, writingAgentTargetSchema } from "@/domain/agent/targets";
import type { AgentCreateIntent } from "@/domain/agent/tools/create-intents";
import type { ToolIntentOf } from "@/domain/agent/workspace-port";
import { parse } from "@/domain/core/schema";
import type { BookEditArguments, BookObjectKind } from "./contracts";

export interface BookToolEntry {
  readonly id: string;
  readonly title: string;
  /** A plot stage's description, or a section's word count requirement. */
  readonly description: string;
}

/**
 * The objects of a short story or script as one run sees them: as they were when it began, and as
 * its proposals would change them. The run's subagents share it, so it is changed in place.
 */
export interface BookToolState {
  readonly characterFormat: "text" | "list";
  characters: readonly BookToolEntry[];
  plotStages: readonly BookToolEntry[];
  draftSections: readonly BookToolEntry[];
  /** Without it, no target is checked against the lists. */
  readonly directoryComplete: boolean;
}

const LIST_OF_KIND = {
  character: "characters",
  plot_stage: "plotStages",
  draft_section: "draftSections",
} as const;
type ListedKind = keyof typeof LIST_OF_KIND;

function isListedKind(kind: string): kind is ListedKind {
  return Object.hasOwn(LIST_OF_KIND, kind);
}

export function createBookToolState({
  runtimeContext,
}: Pick<WritingAgentRunContext, "runtimeContext">): BookToolState {
  const book = runtimeContext?.directory.kind === "book" ? runtimeContext.directory : undefined;
  return {
    characterFormat: book?.characterFormat ?? "text",
    characters: book?.characters ?? [],
    plotStages: book?.plotStages ?? [],
    draftSections: book?.draftSections ?? [],
    directoryComplete: book !== undefined,
  };
}

export function findBookEntry(
  state: BookToolState,
  { kind, id }: { readonly kind: string; readonly id: string },
): BookToolEntry | undefined {
  if (!isListedKind(kind)) return undefined;
  return state[LIST_OF_KIND[kind]].find((entry) => entry.id === id);
}

export function applyCreatedState(state: BookToolState, intent: AgentCreateIntent): void {
  const { provisionalId: id, title } = intent;
  if (intent.entity === "character") {
    state.characters = [...state.characters, { id, title, description: "" }];
  } else if (intent.entity === "plot_stage") {
    state.plotStages = [...state.plotStages, { id, title, description: intent.description }];
  } else if (intent.entity === "draft_section") {
    const { afterId, wordCountRequirement: description } = intent;
    const sections = state.draftSections;
    const at = afterId ? sections.findIndex((entry) => entry.id === afterId) + 1 : sections.length;
    state.draftSections = sections.toSpliced(at, 0, { id, title, description });
  }
}

export function applyEditedState(
  state: BookToolState,
  { target: { kind, id }, change }: ToolIntentOf<"edit">,
): void {
  const entry = findBookEntry(state, { kind, id });
  if (change.mode !== "metadata" || !isListedKind(kind) || !entry) return;
  const edited = {
    id,
    title: change.title ?? entry.title,
    description: (kind === "plot_stage" && change.description) || entry.description,
  };
  const entries = state[LIST_OF_KIND[kind]];
  const from = entries.indexOf(entry);
  const step = kind === "character" && change.move ? { up: -1, down: 1 }[change.move] : 0;
  const to = Math.max(0, from + step);
  state[LIST_OF_KIND[kind]] = entries.toSpliced(from, 1).toSpliced(to, 0, edited);
}

/** Deleting the character overview or a plot stage only empties its text. */
export function applyDeletedState(state: BookToolState, { kind, id }: WritingAgentTarget): void {
  if (kind !== "character" && kind !== "draft_section") return;
  state[LIST_OF_KIND[kind]] = state[LIST_OF_KIND[kind]].filter((entry) => entry.id !== id);
}

/** What the tools of a short story or script check a call against. */
export interface BookScope {
  readonly runId: string;
  readonly workspaceType: "short" | "script";
  readonly state: BookToolState;
}

interface BookAddress {
  readonly kind: BookObjectKind | "draft";
  readonly id: string;
  readonly document?: "body" | "character_state" | undefined;
}

/** "structure" is a rename, move or delete, which concerns no single text of a section. */
type Purpose = "read" | "write" | "structure";

export function sectionNoun({ workspaceType }: BookScope): string {
  return workspaceType === "script" ? "剧集" : "章节";
}

export function resolveBookTarget(
  address: BookAddress,
  purpose: Purpose,
  scope: BookScope,
): WritingAgentTarget {
  const { kind } = address;
  const given = trimmedOrRefuse(address.id, "id");
  const document = targetDocument(address, purpose);
  if (kind === "character_overview" && given !== "character_design") {
    refuse("人物概览的稳定 id 固定为 character_design。");
  }
  if (kind === "draft" && given !== "draft") refuse("正文目录的稳定 id 固定为 draft。");
  // Before the schema, so that a name given for an id gets the advice and not a pattern's message.
  const id = isListedKind(kind) ? listedId(kind, given, scope) : given;
  const { workspaceType } = scope;
  return parse(writingAgentTargetSchema, {
    workspaceType,
    kind,
    id,
    ...(document && { document }),
  });
}

/** `kind` may be left out where the call can only mean a section. */
export function resolveBookEditKind(
  state: BookToolState,
  { kind, id, document, meta }: BookEditArguments,
): BookObjectKind {
  if (kind) return kind;
  const renamesSection =
    meta?.title !== undefined && findBookEntry(state, { kind: "draft_section", id: id.trim() });
  if (document || renamesSection) return "draft_section";
  refuse(
    "无法确定修改对象。正文修改省略 kind 时必须指定 document=body 或 character_state；" +
      "小节改名请提供 kind=draft_section、稳定小节 id 和 meta.title，无需 document。",
  );
}

function targetDocument({ kind, document }: BookAddress, purpose: Purpose): string | undefined {
  if (kind === "draft") return document;
  if (kind !== "draft_section") {
    return document && refuse(`${kind} 目标不接受 document 参数。`);
  }
  if (document || purpose === "structure") return document ?? "body";
  const verb = purpose === "read" ? "读取" : "写入";
  refuse(`${verb} draft_section 必须指定 document=body 或 character_state。`);
}

/** A title stands for its id when no other object has it. */
function listedId(kind: ListedKind, given: string, scope: BookScope): string {
  const { state } = scope;
  if (state.directoryComplete && kind === "character" && state.characterFormat === "text") {
    refuse("当前人物为文本样式，请使用 kind=character_overview、id=character_design。");
  }
  if (findBookEntry(state, { kind, id: given })) return given;
  const [entry, another] = state[LIST_OF_KIND[kind]].filter(({ title }) => title === given);
  if (entry && !another) return entry.id;
  if (!state.directoryComplete) return given;
  const nouns = {
    plot_stage: "剧情结构",
    draft_section: sectionNoun(scope),
    character: "人物条目",
  };
  refuse(
    `不存在${nouns[kind]} ${given}。请用 read（kind=workspace，id=workspace）查询最新 id，并照抄完整的 id，不带标题和括号。`,
  );
}
