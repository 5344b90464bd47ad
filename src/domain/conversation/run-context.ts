// What a prompt takes along: earlier messages, the means to summarise them, and the open document.
import type { ContextCompactionRun, DocumentSnapshot } from "@/domain/agent/run-request";
import { textEnd, textStart } from "@/domain/core/text/cut-text";
import { resolveModelCapabilities } from "@/domain/models/capabilities";
import {
  assertConversationPromptBudget,
  resolveContextBudget,
} from "@/domain/models/context-budget";
import { isModelReady } from "@/domain/models/readiness";
import type { CustomModelConfig } from "@/domain/models/settings";
import type { PromptAttachment } from "./attachments/attachments";
import {
  fitAttachmentHistory,
  fitHistoryAttachments,
  fitHistoryImages,
  losesAttachments,
} from "./attachments/history";
import type { ChatMessage } from "./chat-message";
import { restoreConversationContext, withCheckpoint } from "./compaction/checkpoints";
import type { ContextCompactionSettings } from "./compaction/context-compaction";
import type { HistoryOmission } from "./compaction/records";
import { selectContextHistoryWithOmissions } from "./history-selection";
import { withWholeContent } from "./replies/steps";
import { estimateChatMessagesTokens, type SentMessage } from "./token-estimate";
import { fitCompleteTurns, isAnswer, withUnfinishedTurns } from "./turns";

export interface RunHistoryRequest {
  readonly model: CustomModelConfig;
  readonly prompt: string;
  readonly attachments: readonly PromptAttachment[];
  /** The conversation before the new prompt. */
  readonly messages: readonly ChatMessage[];
  readonly settings?: ContextCompactionSettings | undefined;
  readonly budgetTokens: number;
  /** Of the document snapshot that goes with the prompt. */
  readonly documentLength?: number | undefined;
}

export interface RunHistory {
  /** Complete turns, oldest first. The checkpoint is put in front of them when the run starts. */
  readonly history: readonly ChatMessage[];
  readonly omission?: HistoryOmission;
  /** Some attachment that the last run had, or was to have, doesn't go with this prompt. */
  readonly losesAttachments: boolean;
}

/** Chooses the earlier messages that go with a prompt. Throws when no run can start with it. */
export function prepareRunContextHistory(request: RunHistoryRequest): RunHistory {
  const { candidates, ...chosen } = chooseHistory(request);
  const interrupted = request.messages.slice(request.messages.findLastIndex(isAnswer) + 1);
  const earlier = [...candidates, ...interrupted];
  return {
    ...chosen,
    losesAttachments: losesAttachments(earlier, chosen.history, request.attachments),
  };
}

interface ChosenHistory extends Omit<RunHistory, "losesAttachments"> {
  /** The turns of which it was chosen. */
  readonly candidates: readonly ChatMessage[];
}

function chooseHistory(request: RunHistoryRequest): ChosenHistory {
  const { model, prompt, attachments, settings, documentLength } = request;
  const messages = withUnfinishedTurns(request.messages.map(withWholeContent), {
    modelConfigId: model.id,
    maxLength: carriedTextLength(model, request.budgetTokens),
  });
  assertConversationPromptBudget({ message: prompt, attachments }, model, request.budgetTokens);
  const fitWindow = (history: readonly ChatMessage[]) =>
    fitAttachmentHistory(model, prompt, attachments, history, documentLength);

  if (!settings) {
    const { history, candidates } = selectContextHistoryWithOmissions(messages, attachments);
    return { ...withOmission(fitWindow(history), candidates), candidates };
  }

  const { checkpoint, history: candidates } = restoreConversationContext(messages);
  const withImages = fitHistoryImages(candidates, attachments, model);
  // The run itself summarises what is too much.
  if (settings.enabled) return { history: withImages, candidates };

  const { pruneAt } = resolveContextBudget(resolveModelCapabilities(model), settings);
  const room = pruneAt - estimateChatMessagesTokens(withCheckpoint([], checkpoint));
  const fitting = fitHistoryAttachments(fitCompleteTurns(withImages, room), attachments);
  return { ...withOmission(fitWindow(fitting), withImages), candidates };
}

/** What an agent's instructions and tools take, about. */
const AGENT_TOKENS = 15_000;
const MIN_CARRIED_LENGTH = 1000;

/**
 * How much that the history lacks may go with a prompt: what that, the agent and a summary leave free. A
 * Chinese character takes about one token.
 */
export function carriedTextLength(
  model: CustomModelConfig,
  budgetTokens: number,
  prompt?: SentMessage,
): number {
  const budget = resolveContextBudget(resolveModelCapabilities(model), { budgetTokens });
  const taken =
    AGENT_TOKENS + budget.summaryTargetTokens + estimateChatMessagesTokens(prompt ? [prompt] : []);
  const room = Math.min(budget.keepRecentTokens, budget.working - taken);
  return Math.max(MIN_CARRIED_LENGTH, room);
}

/** Both lists hold two messages for each turn. */
function withOmission(
  history: readonly ChatMessage[],
  candidates: readonly ChatMessage[],
): Omit<RunHistory, "losesAttachments"> {
  const omittedTurns = (candidates.length - history.length) / 2;
  if (omittedTurns === 0) return { history };
  const tokensBefore = estimateChatMessagesTokens(candidates);
  const tokensAfter = estimateChatMessagesTokens(history);
  return { history, omission: { omittedTurns, tokensBefore, tokensAfter } };
}

/** Without a usable summary model, the run's own model writes the summaries. */
export function resolveContextCompactionRun(
  settings: ContextCompactionSettings,
  sourceMessages: readonly ChatMessage[],
  models: readonly CustomModelConfig[],
  hasKeyByModelId: Readonly<Record<string, boolean>>,
): ContextCompactionRun {
  const run = { settings, sourceMessages };
  if (settings.summaryModelId === undefined) return run;
  const summaryModel = models.find(({ id }) => id === settings.summaryModelId);
  return summaryModel && isModelReady(summaryModel, hasKeyByModelId[summaryModel.id] === true)
    ? { ...run, summaryModel }
    : { ...run, summaryModelFallback: true };
}

const PART_LENGTH = 10_000;
const OMISSION_NOTE = "\n\n<!-- 中间内容因 MVP 上下文限制已省略 -->\n\n";

/** The open document for a prompt: whole, or the start and the end of a long one. */
export function createDocumentSnapshot(text: string): DocumentSnapshot {
  const truncated = text.length > 2 * PART_LENGTH;
  const content = truncated
    ? `${textStart(text, PART_LENGTH)}${OMISSION_NOTE}${textEnd(text, PART_LENGTH)}`
    : text;
  return { content, originalLength: text.length, truncated };
}
