import type { LibraryEventTags, LibraryRunEvent } from "@/domain/catalog/agent/events";
import type { LibraryAgentSettings } from "@/domain/catalog/agent/settings";
import type { LibraryAgentWorkspaceSnapshot } from "@/domain/catalog/agent/snapshot";
import type { LibraryManagementRepository } from "@/domain/catalog/library/management";
import type { LibraryMutation } from "@/domain/catalog/library/mutation";
import { type LibraryProposal, libraryWriteApprovalMode } from "@/domain/catalog/library/proposal";
import type { LibrarySelection } from "@/domain/catalog/library/selection";
import { QuillmereError, toAppError } from "@/domain/core/app-error";
import { changedDocumentId } from "./next-tool-state";
import { type LibraryPromptInput, librarySystemPrompt, libraryUserPrompt } from "./prompts";
import type { LibraryAgentRunSpec, LibraryAgentSession } from "./run-spec";
import { LibraryProposalStager, type LibraryStageRequest } from "./stager";
import { createLibraryToolState, type FailedLibraryChange, textsOf } from "./tools/state";

/** One prompt of the author in a library's own conversation. */
export interface LibraryRunInput
  extends Pick<LibraryPromptInput, "prompt" | "proposalSettlements" | "pendingProposals">,
    Pick<
      LibraryAgentRunSpec,
      | "runId"
      | "sessionId"
      | "model"
      | "runSettings"
      | "history"
      | "attachments"
      | "webSearchEnabled"
      | "contextCompaction"
    > {
  readonly selection: LibrarySelection;
  readonly assistantMessageId: string;
  /** Saves what the author has typed, so that a change is checked against the newest text. */
  beforeMutation?(): Promise<void>;
}

type StagingOutcome =
  | { readonly type: "proposal"; readonly proposal: LibraryProposal }
  | { readonly type: "warning"; readonly message: string };

/** Runs a library's agent, one run at a time, and stages the changes that it asks for. */
export class LibraryManagementService {
  private readonly stager: LibraryProposalStager;
  private active: { readonly runId: string; readonly stop: AbortController } | undefined;

  constructor(
    private readonly libraries: LibraryManagementRepository,
    private readonly session: LibraryAgentSession,
    now: () => string,
  ) {
    this.stager = new LibraryProposalStager(libraries, now);
  }

  /** Lazy. What fails before the session starts is thrown, not told by an event. */
  async *run(input: LibraryRunInput): AsyncGenerator<LibraryRunEvent> {
    if (this.active) throw new QuillmereError("busy", "已有一个资料库任务正在运行。");
    const { runId, selection } = input;
    const tags = { runId, domain: selection.domain, libraryId: selection.libraryId };
    const stop = new AbortController();
    const { signal } = stop;
    this.active = { runId, stop };
    try {
      const { context } = await this.libraries.load(selection);
      const settings = await this.libraries.loadSettings();
      if (signal.aborted) {
        yield { ...tags, type: "end", status: "cancelled" };
        return;
      }
      const failed: FailedLibraryChange[] = [];
      const seenTexts = textsOf(createLibraryToolState(context));
      const spec = {
        ...runSpec(input, context, settings),
        takeFailedChanges: () => failed.splice(0),
      };
      for await (const event of this.session.run(spec, signal)) {
        if (!hasTags(event, tags)) continue;
        if (event.type !== "mutation") yield event;
        else if (!signal.aborted) {
          const { mutation, toolCallId } = event;
          const outcome = await this.stage({ ...input, seenTexts }, mutation, toolCallId, signal);
          const reason = outcome && failureOf(outcome);
          if (reason) {
            const now = await this.libraries.load(selection).catch(() => ({ context }));
            failed.push({ mutation, reason, workspace: now.context });
            const documentId = changedDocumentId(mutation);
            const stored = textsOf(createLibraryToolState(now.context)).get(documentId);
            seenTexts.set(documentId, stored ?? "");
          }
          if (outcome) yield { ...tags, ...outcome };
        }
      }
    } finally {
      this.active = undefined;
    }
  }

  stop(runId: string): void {
    if (this.active?.runId === runId) this.active.stop.abort();
  }

  /** A change that can't be staged is a warning: the run goes on. */
  private async stage(
    input: LibraryRunInput & Pick<LibraryStageRequest, "seenTexts">,
    mutation: LibraryMutation,
    toolCallId: string,
    signal: AbortSignal,
  ): Promise<StagingOutcome | null> {
    try {
      await input.beforeMutation?.();
      const proposal = await this.stager.stage(input, mutation, toolCallId, signal);
      return proposal && { type: "proposal", proposal };
    } catch (failure) {
      return { type: "warning", message: toAppError(failure).message };
    }
  }
}

/** Why a change is neither saved nor waiting for the author. */
function failureOf(outcome: StagingOutcome): string | undefined {
  if (outcome.type === "warning") return outcome.message;
  const { status, statusMessage } = outcome.proposal;
  return status === "conflict" || status === "error" ? statusMessage : undefined;
}

function runSpec(
  input: LibraryRunInput,
  workspace: LibraryAgentWorkspaceSnapshot,
  { agents }: LibraryAgentSettings,
): LibraryAgentRunSpec {
  const profile = agents.find(({ domain }) => domain === workspace.domain);
  if (!profile) throw new QuillmereError("configuration", "资料库智能体配置缺失，请恢复默认设置。");
  const writeApprovalMode = libraryWriteApprovalMode(input.runSettings);
  return {
    ...input,
    workspace,
    profile,
    writeApprovalMode,
    attachedSkills: profile.readAccess.skills.map(({ id, name, content }) => ({
      id: `library-agent-skill:${id}`,
      title: name,
      content,
    })),
    systemPrompt: librarySystemPrompt(profile, workspace, writeApprovalMode),
    userMessage: libraryUserPrompt({ ...input, workspace, profile }),
  };
}

function hasTags(event: LibraryEventTags, tags: LibraryEventTags): boolean {
  return (
    event.runId === tags.runId && event.domain === tags.domain && event.libraryId === tags.libraryId
  );
}
