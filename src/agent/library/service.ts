import type { LibraryEventTags, LibraryRunEvent } from "@/domain/catalog/agent/events";
import type { LibraryAgentSettings } from "@/domain/catalog/agent/settings";
import type { LibraryAgentWorkspaceSnapshot } from "@/domain/catalog/agent/snapshot";
import type { LibraryManagementRepository } from "@/domain/catalog/library/management";
import type { LibraryMutation } from "@/domain/catalog/library/mutation";
import { libraryWriteApprovalMode } from "@/domain/catalog/library/proposal";
import type { LibrarySelection } from "@/domain/catalog/library/selection";
import { QuillmereError, toAppError } from "@/domain/core/app-error";
import { type LibraryPromptInput, librarySystemPrompt, libraryUserPrompt } from "./prompts";
import type { LibraryAgentRunSpec, LibraryAgentSession } from "./run-spec";
import { LibraryProposalStager } from "./stager";

/** One prompt of the author in a library's own conversation. */
export interface LibraryRunInput
  extends Pick<LibraryPromptInput, "prompt" | "proposalSettlements">,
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

interface ActiveRun {
  readonly id: string;
  cancelled: boolean;
  sessionStarted: boolean;
}

/** Runs a library's agent, one run at a time, and stages the changes that it asks for. */
export class LibraryManagementService {
  private readonly stager: LibraryProposalStager;
  private active: ActiveRun | null = null;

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
    const run: ActiveRun = { id: runId, cancelled: false, sessionStarted: false };
    this.active = run;
    try {
      const { context } = await this.libraries.load(selection);
      const settings = await this.libraries.loadSettings();
      if (run.cancelled) {
        yield { ...tags, type: "end", status: "cancelled" };
        return;
      }
      const spec = runSpec(input, context, settings);
      run.sessionStarted = true;
      for await (const event of this.session.run(spec)) {
        if (!hasTags(event, tags)) continue;
        if (event.type !== "mutation") yield event;
        else if (!run.cancelled) {
          const outcome = await this.stage(input, event.mutation, event.toolCallId, run);
          if (outcome) yield { ...tags, ...outcome };
        }
      }
    } finally {
      this.active = null;
    }
  }

  stop(runId: string): void {
    const run = this.active;
    if (run?.id !== runId) return;
    run.cancelled = true;
    if (run.sessionStarted) this.session.stop(runId);
  }

  /** A change that can't be staged is a warning: the run goes on. */
  private async stage(
    input: LibraryRunInput,
    mutation: LibraryMutation,
    toolCallId: string,
    run: ActiveRun,
  ) {
    try {
      await input.beforeMutation?.();
      const proposal = await this.stager.stage(input, mutation, toolCallId, () => run.cancelled);
      return proposal && ({ type: "proposal", proposal } as const);
    } catch (failure) {
      return { type: "warning", message: toAppError(failure).message } as const;
    }
  }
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
