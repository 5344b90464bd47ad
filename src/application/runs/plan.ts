import type { AppState } from "@/application/state";
import { resolveRunWebSearch } from "@/application/web-search/state";
import type { AgentRunSettings, WritingAgentRunRequest } from "@/domain/agent/run-request";
import type { PromptAttachment } from "@/domain/conversation/attachments";
import type { ChatMessage } from "@/domain/conversation/chat-message";
import { withHistoryOmission } from "@/domain/conversation/compaction-records";
import { resolveContextCompactionRun } from "@/domain/conversation/compaction-run";
import type { Conversation } from "@/domain/conversation/conversation";
import { createDocumentSnapshot } from "@/domain/conversation/document-snapshot";
import { prepareRunContextHistory } from "@/domain/conversation/run-history";
import { QuillmereError } from "@/domain/core/app-error";
import { selectAvailableModelId } from "@/domain/models/available-model";
import { assertAttachmentModel } from "@/domain/models/image-support";
import { isModelReady } from "@/domain/models/readiness";
import type { CustomModelConfig } from "@/domain/models/settings";
import { findModelConfig } from "@/domain/models/settings-changes";
import {
  agentProposalSettlementCandidates,
  collectProposalSettlements,
} from "@/domain/proposals/settlements";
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

export interface RunPlan {
  readonly request: WritingAgentRunRequest;
  readonly replyId: string;
  readonly conversationBefore: Conversation;
  /** Ends with the prompt and its empty, streaming reply. */
  readonly conversation: Conversation;
  readonly runState: RunState;
}

export function readyModel(state: AppState): CustomModelConfig {
  const { modelSettings, conversation, credentialConfiguredByModelId: hasKey } = state;
  const id = selectAvailableModelId(modelSettings, conversation.selectedModelId);
  const model = findModelConfig(modelSettings, id);
  if (!model) throw new QuillmereError("configuration", "请先在“自定义模型”页新增可用模型。");
  if (!isModelReady(model, hasKey[id] === true)) {
    throw new QuillmereError("configuration", "所选模型还没有配置 API Key。");
  }
  return model;
}

/** Works out a run from the state, changing nothing. Fails when the prompt does not fit the model. */
export function planRun(
  state: AppState,
  { prompt, attachments, options, model, earlierMessages }: RunInput,
  ids: { readonly runId: string; readonly promptId: string; readonly createdAt: string },
): RunPlan {
  const { runId, promptId, createdAt } = ids;
  const { conversation, preferences, activeDocument } = state;
  const settings = preferences.contextCompaction;
  const document = createDocumentSnapshot(state.document);
  const { history, omission } = prepareRunContextHistory({
    model,
    prompt,
    attachments,
    messages: earlierMessages,
    settings,
    budgetTokens: settings.budgetTokens,
    documentLength: document.content.length,
  });
  assertAttachmentModel(model, attachments, history);

  const workspace = activeDocument && {
    projectId: activeDocument.projectId,
    workspaceType: activeDocument.workspaceType,
    documentId: activeDocument.documentId,
  };
  const candidates = agentProposalSettlementCandidates(state.agentProposalState.proposalsById);
  const proposalSettlements = workspace && collectProposalSettlements(earlierMessages, candidates);

  const shared = {
    runId,
    createdAt,
    proposalIds: [],
    ...(workspace && { generationTarget: workspace }),
  };
  const promptMessage: ChatMessage = {
    ...shared,
    id: promptId,
    role: "user",
    content: prompt,
    status: "complete",
    ...(attachments.length > 0 && { attachments }),
  };
  const reply: ChatMessage = {
    ...shared,
    id: `${runId}:assistant`,
    role: "assistant",
    content: "",
    status: "streaming",
    modelConfigId: model.id,
  };

  return {
    request: {
      runId,
      sessionId: conversation.activeSessionId,
      agentTeamMode: conversation.agentTeamMode ?? "normal",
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
      document,
      runSettings: { ...options, approvalMode: options.approvalMode ?? preferences.permissionMode },
      ...(proposalSettlements && { proposalSettlements }),
      ...(workspace && { workspace }),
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
    runState: {
      liveAgentEvents: [],
      contextTruncated: document.truncated,
      attachmentContextNotice: dropsAttachments(earlierMessages, history)
        ? "部分历史附件未进入本轮上下文，需要时请重新添加。"
        : null,
    },
  };
}

function dropsAttachments(messages: readonly ChatMessage[], history: readonly ChatMessage[]) {
  const sent = new Map(history.map(({ id, attachments }) => [id, attachments?.length ?? 0]));
  return messages.some(({ id, attachments = [] }) => attachments.length > (sent.get(id) ?? 0));
}
