import type { WritingAgentRunContext } from "@/agent/writing/run-context";
import type { WritingAgentTarget } from "@/domain/agent/targets";
import type { AgentCreateIntent } from "@/domain/agent/tools/create-intents";
import type { ToolIntentOf } from "@/domain/agent/workspace-port";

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
export type ListedKind = keyof typeof LIST_OF_KIND;

export function isListedKind(kind: string): kind is ListedKind {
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

export function listedEntries(state: BookToolState, kind: ListedKind): readonly BookToolEntry[] {
  return state[LIST_OF_KIND[kind]];
}

export function findBookEntry(
  state: BookToolState,
  { kind, id }: { readonly kind: string; readonly id: string },
): BookToolEntry | undefined {
  if (!isListedKind(kind)) return undefined;
  return listedEntries(state, kind).find((entry) => entry.id === id);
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
