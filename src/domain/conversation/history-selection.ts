// The short history of a run that has no compaction settings.
import { grouped } from "@/domain/core/lists/grouped";
import type { PromptAttachment } from "./attachments/attachments";
import { attachmentsOf, historyAttachmentsFit, imagesFit } from "./attachments/history";
import type { ChatMessage } from "./chat-message";
import { type ConversationTurn, isCompletePrompt, isCompleteReply } from "./turns";

export interface HistorySelection {
  readonly history: readonly ChatMessage[];
  readonly omittedTurns: number;
  /** The messages of all turns that could have been chosen. */
  readonly candidates: readonly ChatMessage[];
}

const HISTORY_MAX_LENGTH = 12_000;

/** Newest turns first. One that is too large is passed over, and older ones may still be taken. */
export function selectContextHistoryWithOmissions(
  messages: readonly ChatMessage[],
  attachments: readonly PromptAttachment[] = [],
): HistorySelection {
  const turns = turnOfEachRun(messages);
  let history: readonly ChatMessage[] = [];
  for (const turn of turns.toReversed()) {
    const longer = [...turn, ...history];
    if (fits(longer, attachments)) history = longer;
  }
  return { history, omittedTurns: turns.length - history.length / 2, candidates: turns.flat() };
}

function turnOfEachRun(messages: readonly ChatMessage[]): ConversationTurn[] {
  const ofRuns = messages.filter(({ runId }) => runId !== undefined);
  return [...grouped(ofRuns, ({ runId }) => runId).values()].flatMap((run): ConversationTurn[] => {
    const prompt = run.find(isCompletePrompt);
    const reply = run.find(isCompleteReply);
    return prompt && reply ? [[prompt, reply]] : [];
  });
}

function fits(history: readonly ChatMessage[], attachments: readonly PromptAttachment[]): boolean {
  return (
    history.reduce((sum, { content }) => sum + content.length, 0) <= HISTORY_MAX_LENGTH &&
    historyAttachmentsFit(history, attachments) &&
    imagesFit([...attachments, ...attachmentsOf(history)])
  );
}
