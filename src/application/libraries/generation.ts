import type { AgentExecutionCoordinator } from "@/application/runs/execution/coordinator";
import { planExchange, type RunIds, type RunInput, readyModel } from "@/application/runs/plan";
import {
  type Chat,
  createPromptActions,
  type GenerationActions,
} from "@/application/runs/prompt-actions";
import type { AppState } from "@/application/state";
import { settingsForSelectedModel } from "@/domain/agent/run-settings";
import { QuillmereError } from "@/domain/core/app-error";
import { libraryProposalSettlementCandidates } from "@/domain/proposals/settlements";
import type { LibraryContext } from "./context";
import { loadSessionProposals } from "./conversation-actions";
import { LibraryRun } from "./run";
import { isLibraryOpen } from "./state";

/** The work's ways of sending, with the same outcomes, to the agent of the open library. */
export interface LibraryGenerationActions {
  readonly sendLibraryPrompt: GenerationActions["sendPrompt"];
  readonly rewriteLibraryPrompt: GenerationActions["rewritePrompt"];
  stopLibraryRun(): void;
}

export function createLibraryGeneration(
  context: LibraryContext,
  execution: AgentExecutionCoordinator,
): LibraryGenerationActions & { flushDeltas(): void } {
  const { store, persistence } = context;

  function plan(input: RunInput, ids: RunIds, rewrittenMessageId: string | null) {
    const state = store.get();
    const workspace = state.libraryWorkspace;
    if (!workspace) throw new QuillmereError("storage", "聊天目标已不可用。");
    const exchange = planExchange(state, workspace.conversation, input, ids, {
      settlementCandidates: libraryProposalSettlementCandidates(workspace.proposals),
    });
    const request = {
      ...exchange.request,
      selection: workspace.document.selection,
      assistantMessageId: exchange.replyId,
      runSettings: settingsForSelectedModel(input.model, exchange.request.runSettings),
      pendingProposals: workspace.proposals.filter(({ status }) => status === "pending"),
    };
    const { conversation, attachmentContextNotice } = exchange;
    return {
      run: new LibraryRun(exchange, request, rewrittenMessageId, context),
      conversation,
      state: { attachmentContextNotice, libraryRunId: ids.runId },
    };
  }

  const chat: Chat = {
    isOpen: isLibraryOpen,
    readyModel: readyLibraryModel,
    loadWhatWaitsForReview: () => persistence.flush().then(() => loadSessionProposals(context)),
    plan,
  };
  const { conversations } = persistence;
  const actions = createPromptActions(chat, { ...context, conversations, execution });
  return {
    sendLibraryPrompt: actions.sendPrompt,
    rewriteLibraryPrompt: actions.rewritePrompt,
    stopLibraryRun: actions.stopRun,
    flushDeltas: actions.flushRunDeltas,
  };
}

function readyLibraryModel(state: AppState) {
  try {
    return readyModel(state);
  } catch (cause) {
    throw new QuillmereError("configuration", "请先配置可用模型和 API Key。", { cause });
  }
}
