import type { SubagentCallContext } from "@/agent/team/call-context";
import {
  createSubagentDrawQuestion,
  drawCandidateOptionId,
  readSubagentDrawAnswer,
} from "@/domain/agent/questions/draws";
import type { AgentQuestionDraw } from "@/domain/agent/questions/questions";
import { QuillmereError } from "@/domain/core/app-error";
import { sha256Hex, utf8Encode } from "@/domain/core/sha256";
import type { MemberTask } from "@/domain/teams/subagent-call";
import type { DrawCandidate } from "./candidate";

export interface DrawOffer {
  readonly count: number;
  readonly candidates: readonly DrawCandidate[];
  /** Why the evaluator has not chosen. */
  readonly fallbackReason: string | undefined;
}

export type UserChoice =
  | { readonly kind: "selected"; readonly candidate: DrawCandidate; readonly note?: string }
  | { readonly kind: "rejected"; readonly note?: string }
  | { readonly kind: "unanswered" };

/** Waits without a time limit, and behind the other draws of the call. */
export async function askUserToChoose(
  context: SubagentCallContext,
  task: MemberTask,
  offer: DrawOffer,
): Promise<UserChoice> {
  const { spec, options, parentToolCallId, signal, writeLock, now } = context;
  const { runId, projectId, workspaceType } = spec;
  if (!projectId || !workspaceType) {
    throw new QuillmereError("configuration", "当前运行无法请用户选择抽卡结果。");
  }
  const digest = sha256Hex(utf8Encode(`${runId}:${parentToolCallId}:${task.key}`));
  const token = `d${digest.slice(0, 20)}`;
  const draw = drawRecord(context, task, offer, token);
  const question = createSubagentDrawQuestion(token, runId, projectId, workspaceType, draw, now());
  const answer = await writeLock.ask(signal, () => options.ask(question, signal));
  if (!answer) return { kind: "unanswered" };

  const choice = readSubagentDrawAnswer(question, answer);
  if (choice?.kind === "rejected") return choice;
  const candidate = offer.candidates.find(({ index }) => index === choice?.candidate.index);
  if (!choice || !candidate) throw new QuillmereError("protocol", "抽卡选择的回答无效。");
  return { ...choice, candidate };
}

function drawRecord(
  { parentToolCallId, batch }: SubagentCallContext,
  { entry, key, task }: MemberTask,
  { count, candidates, fallbackReason }: DrawOffer,
  token: string,
): AgentQuestionDraw {
  return {
    parentToolCallId,
    memberId: entry.definition.id,
    name: entry.definition.name,
    ...(batch && { taskKey: key }),
    task,
    count,
    candidates: candidates.map(({ index, childId, summary, variant }) => ({
      optionId: drawCandidateOptionId(token, index),
      index,
      childId,
      text: summary,
      ...(variant && { variant }),
    })),
    ...(fallbackReason && { fallbackReason }),
  };
}
