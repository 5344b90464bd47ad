/*
 * Turns the app state and a prompt into all that a run needs, before anything is shown or stored.
 * planRun adds the open document and the work to what planExchange builds for either kind of chat:
 * the model request, the prompt message and the empty reply. Ids and time come in from the caller,
 * so the same input gives the same plan. A failure here leaves the conversation untouched.
 */
import { openConversation } from "@/application/conversation/open-chat";
import type { AppState } from "@/application/state";
import { resolveRunWebSearch } from "@/application/web-search/state";
import type { AgentRunSettings, WritingAgentRunRequest } from "@/domain/agent/run-request";
import type { PromptAttachment } from "@/domain/conversation/attachments/attachments";
import { assertAttachmentModel } from "@/domain/conversation/attachments/history";
import type { ChatMessage } from "@/domain/conversation/chat-message";
import { withHistoryOmission } from "@/domain/conversation/compaction/records";
import type { Conversation } from "@/domain/conversation/conversation";
import {
  carriedTextLength,
  createDocumentSnapshot,
  prepareRunContextHistory,
  resolveContextCompactionRun,
} from "@/domain/conversation/run-context";
import { QuillmereError } from "@/domain/core/app-error";
import { isModelReady } from "@/domain/models/readiness";
import {
  type CustomModelConfig,
  findModelConfig,
  selectAvailableModelId,
} from "@/domain/models/settings";
import {
  agentProposalSettlementCandidates,
  collectProposalSettlements,
  libraryProposalSettlementCandidates,
  type SettlementCandidates,
} from "@/domain/proposals/settlements";
import { ATTACHMENTS_LEFT_OUT } from "./attachment-notice";
import type { RunState } from "./state";

/** What the model does not offer is replaced by its defaults when the run's context is built. */
export type RunOptions = Partial<AgentRunSettings>;

export interface RunInput {
  readonly prompt: string;
  readonly attachments: readonly PromptAttachment[];
  readonly options: RunOptions;
  readonly model: CustomModelConfig;
  /** The conversation up to the new prompt. */
  readonly earlierMessages: readonly ChatMessage[];
}

/**
 * Made by the caller. The run id marks both new messages and also forms the id of the reply.
 */
export interface RunIds {
  readonly runId: string;
  readonly promptId: string;
  readonly createdAt: string;
}

/**
 * For a rewritten prompt, conversationBefore still has the old prompt and what followed it, while
 * conversation has only the messages before it and the new exchange.
 */
export interface ExchangePlan {
  readonly replyId: string;
  readonly conversationBefore: Conversation;
  /** Ends with the prompt and its empty, streaming reply. */
  readonly conversation: Conversation;
}

export interface RunPlan extends ExchangePlan {
  readonly request: WritingAgentRunRequest;
  readonly runState: RunState;
}

export function readyModel(state: AppState): CustomModelConfig {
  const { modelSettings, credentialConfiguredByModelId: hasKey } = state;
  // The conversation's choice is only a preference: selectAvailableModelId decides which id is
  // used, and it can still lead to no model, which is checked next.
  const id = selectAvailableModelId(modelSettings, openConversation(state).selectedModelId);
  const model = findModelConfig(modelSettings, id);
  if (!model) throw new QuillmereError("configuration", "请先在“自定义模型”页新增可用模型。");
  // A model without an entry in the key table counts as having no key.
  if (!isModelReady(model, hasKey[id] === true)) {
    throw new QuillmereError("configuration", "所选模型还没有配置 API Key。");
  }
  return model;
}

/** Works out a run from the state, changing nothing. Fails when the prompt does not fit the model. */
export function planRun(state: AppState, input: RunInput, ids: RunIds): RunPlan {
  const { conversation, activeDocument } = state;
  // The snapshot may be truncated. Its length, not that of the full document, is what counts
  // against the budget below.
  const document = createDocumentSnapshot(state.document);
  // Without an open document this is empty, and the spreads below then add neither a generation
  // target nor a workspace.
  const workspace = activeDocument && {
    projectId: activeDocument.projectId,
    workspaceType: activeDocument.workspaceType,
    documentId: activeDocument.documentId,
  };
  // The notice is split off because it belongs to the run state; the rest is passed on as the
  // plan.
  const { attachmentContextNotice, ...exchange } = planExchange(state, conversation, input, ids, {
    settlementCandidates: settlementCandidates(state),
    documentLength: document.content.length,
    ...(workspace && { generationTarget: workspace }),
  });
  return {
    ...exchange,
    request: {
      ...exchange.request,
      agentTeamMode: conversation.agentTeamMode ?? "normal",
      document,
      ...(workspace && { workspace }),
    },
    runState: {
      liveAgentEvents: [],
      contextTruncated: document.truncated,
      attachmentContextNotice,
    },
  };
}

/** Of the work's proposals, and of those that the run's library managers have made. */
function settlementCandidates(state: AppState): SettlementCandidates {
  const ofWork = agentProposalSettlementCandidates(state.agentProposalState.proposalsById);
  const delegated = Object.values(state.delegatedLibraryProposals);
  const ofLibraries = libraryProposalSettlementCandidates(delegated);
  // A message names library proposals in libraryProposalRefs, but the library lookup reads
  // proposalIds. It therefore gets a copy of the message with those ids in place of its own; a
  // message without refs yields an empty list.
  return (message) => {
    const proposalIds = message.libraryProposalRefs?.map(({ id }) => id) ?? [];
    return [...ofWork(message), ...ofLibraries({ ...message, proposalIds })];
  };
}

/**
 * The generation target is copied onto both new messages. A chat without a document leaves out
 * documentLength.
 */
interface ExchangeSetting extends Pick<ChatMessage, "generationTarget"> {
  readonly settlementCandidates: SettlementCandidates;
  readonly documentLength?: number;
}

/** What the runs of works and of libraries share: the two new messages, and what is sent with them. */
export function planExchange(
  state: AppState,
  conversation: Conversation,
  { prompt, attachments, options, model, earlierMessages }: RunInput,
  { runId, promptId, createdAt }: RunIds,
  { settlementCandidates, documentLength, ...target }: ExchangeSetting,
) {
  const { preferences } = state;
  const settings = preferences.contextCompaction;
  const { history, omission, losesAttachments } = prepareRunContextHistory({
    model,
    prompt,
    attachments,
    messages: earlierMessages,
    settings,
    budgetTokens: settings.budgetTokens,
    documentLength,
  });
  // Must follow the preparation of the history, because pictures or files kept from earlier turns
  // need a suitable model just as the new ones do.
  assertAttachmentModel(model, attachments, history);
  const sent = { content: prompt, attachments };
  // Outcomes of earlier proposals may use only the length that carriedTextLength allows beside the
  // new prompt and its attachments. If there are none to report, the request has no such field.
  const proposalSettlements = collectProposalSettlements(earlierMessages, settlementCandidates, {
    ...sent,
    modelConfigId: model.id,
    maxLength: carriedTextLength(model, settings.budgetTokens, sent),
  });

  // Both messages get the same proposalIds array, so adding a proposal must replace the array and
  // not push into it.
  const shared = { runId, createdAt, proposalIds: [], ...target };
  const promptMessage: ChatMessage = {
    ...shared,
    id: promptId,
    role: "user",
    content: prompt,
    status: "complete",
    ...(attachments.length > 0 && { attachments }),
  };
  // For run "r1" the id is "r1:assistant". The reply also records the model, which the prompt
  // message does not.
  const reply: ChatMessage = {
    ...shared,
    id: `${runId}:assistant`,
    role: "assistant",
    content: "",
    status: "streaming",
    modelConfigId: model.id,
  };

  // An approval mode given for this run wins over the author's preference. The conversation takes
  // over the model actually used, which can differ from the one it had selected. What was left out
  // of the history is noted on the reply, not on the prompt.
  return {
    request: {
      runId,
      sessionId: conversation.activeSessionId,
      webSearchEnabled: resolveRunWebSearch(state, conversation.webSearchEnabled),
      model,
      history,
      contextCompaction: resolveContextCompactionRun(
        settings,
        earlierMessages,
        state.modelSettings.models,
        state.credentialConfiguredByModelId,
      ),
      prompt,
      attachments,
      ...(proposalSettlements && { proposalSettlements }),
      runSettings: { ...options, approvalMode: options.approvalMode ?? preferences.permissionMode },
    },
    replyId: reply.id,
    conversationBefore: conversation,
    conversation: {
      ...conversation,
      selectedModelId: model.id,
      messages: [
        ...earlierMessages,
        promptMessage,
        withHistoryOmission(reply, omission, createdAt),
      ],
      updatedAt: createdAt,
    },
    attachmentContextNotice: losesAttachments ? ATTACHMENTS_LEFT_OUT : null,
  };
}
