import { type EarlierTexts, goesToAndFro, withChange } from "@/agent/toolkit/repeated-changes";
import { agentTargetLane, type WritingAgentTarget } from "@/domain/agent/targets";
import type { ToolIntentOf } from "@/domain/agent/workspace-port";
import type { AgentProposalDocumentWrite } from "@/domain/proposals/changes";

/** A create in the form of the novel's tool. */
export type NovelCreation = Extract<ToolIntentOf<"create">, { readonly entity: "long_object" }>;

/** What a run has changed so far. By it, a call that only repeats one of its changes is known. */
export class MadeChanges {
  private readonly textsByLane = new Map<string, EarlierTexts>();
  private readonly metadataEdits: string[] = [];
  private readonly creations = new Map<string, WritingAgentTarget>();
  /** By title, of the replies whose calls are running. */
  private readonly newTitles = new Map<string, WritingAgentTarget>();

  earlierTexts(target: WritingAgentTarget): EarlierTexts {
    return this.textsByLane.get(agentTargetLane(target)) ?? [];
  }

  noteWrite({ target, beforeContent, finalContent }: AgentProposalDocumentWrite): void {
    const texts = withChange(this.earlierTexts(target), beforeContent ?? "", finalContent);
    this.textsByLane.set(agentTargetLane(target), texts);
  }

  /** An edit of an object's fields may come twice, since saving it may have failed. */
  repeatsMetadataEdit(intent: ToolIntentOf<"edit">): boolean {
    // Each step up or down is another one.
    return !("move" in intent.change) && goesToAndFro(metadataKey(intent), this.metadataEdits);
  }

  noteMetadataEdit(intent: ToolIntentOf<"edit">): void {
    this.metadataEdits.push(metadataKey(intent));
  }

  /** The object that the same call has created. */
  createdBefore(intent: NovelCreation): WritingAgentTarget | undefined {
    return this.creations.get(JSON.stringify(intent.input)) ?? this.creations.get(titleKey(intent));
  }

  noteCreation(intent: NovelCreation, target: WritingAgentTarget): void {
    // A continuity file belongs to an object that exists, and which can't have two.
    if (target.id !== intent.provisionalId) return;
    this.creations.set(JSON.stringify(intent.input), target);
    this.newTitles.set(titleKey(intent), target);
  }

  /** Who asks for ten chapters of one title in the same reply repeats nothing yet. */
  startReply(): void {
    for (const [title, target] of this.newTitles) this.creations.set(title, target);
    this.newTitles.clear();
  }
}

function metadataKey({ target, change, longMeta }: ToolIntentOf<"edit">): string {
  return JSON.stringify([target.id, change, longMeta]);
}

/** A weak model writes another text each time, so the title counts where there is one. */
function titleKey({ input: { kind, meta, content } }: NovelCreation): string {
  return JSON.stringify([kind, meta, meta.title ?? meta.name ?? content]);
}
