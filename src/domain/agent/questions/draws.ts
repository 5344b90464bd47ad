/*
 * Turns the finished results of a draw into a one-question set, and turns the author's answer back
 * into a chosen candidate or a rejection. Both directions meet in the option ids: the builder
 * copies them from the candidates, and the reader looks the picked id up among those same
 * candidates. The draw travels inside the set, so reading needs no other source.
 */
import { createWorkspaceStableId } from "@/domain/core/workspace-ids";
import type { WorkspaceType } from "@/domain/core/workspace-records";
import type {
  AgentQuestion,
  AgentQuestionAnswer,
  AgentQuestionDraw,
  AgentQuestionDrawCandidate,
  AgentQuestionOption,
  AgentQuestionSelection,
} from "./questions";

/** The option that picks a candidate, the same whenever the same task is asked about. */
export function drawCandidateOptionId(token: string, index: number): string {
  // Positions count from 0 and ids from 1: token `run1` with index 2 gives `option_run1_c3`.
  return createWorkspaceStableId("option", `${token}_c${index + 1}`);
}

/** Asks the author which result of a task the agent shall get. */
export function createSubagentDrawQuestion(
  token: string,
  runId: string,
  projectId: string,
  workspaceType: WorkspaceType,
  draw: AgentQuestionDraw,
  createdAt = new Date().toISOString(),
): AgentQuestion {
  // The id is taken from the candidate and not derived again, because the reader compares the pick
  // with that stored `optionId`.
  const candidateOptions: AgentQuestionOption[] = draw.candidates.map(({ optionId, index }) => ({
    id: optionId,
    label: `候选 ${index + 1}`,
    description: "",
  }));
  // The set and its question need different ids, hence the suffixes `_set` and `_q`. A pending set
  // must have a null `answeredAt`, or the schema refuses it.
  return {
    schemaVersion: 1,
    id: createWorkspaceStableId("question", `${token}_set`),
    runId,
    projectId,
    workspaceType,
    questions: [
      {
        id: createWorkspaceStableId("question", `${token}_q`),
        header: "抽卡",
        prompt: `「${draw.name}」完成了 ${draw.candidates.length} 份候选结果，请选择交给主智能体的一份。`,
        options: [
          ...candidateOptions,
          {
            id: createWorkspaceStableId("option", `${token}_reject`),
            label: "都不采用",
            description: "",
          },
        ],
      },
    ],
    draw,
    status: "pending",
    createdAt,
    answeredAt: null,
  };
}

/**
 * Finds the rejecting option by elimination, as the first one that belongs to no candidate. This
 * relies on the schema rule that a draw has exactly one such option.
 */
function drawRejectOptionId({ draw, questions }: AgentQuestion): string | undefined {
  if (!draw) return undefined;
  const candidateIds = new Set(draw.candidates.map(({ optionId }) => optionId));
  return questions[0]?.options.find(({ id }) => !candidateIds.has(id))?.id;
}

export type SubagentDrawChoice =
  | {
      readonly kind: "selected";
      readonly candidate: AgentQuestionDrawCandidate;
      readonly note?: string;
    }
  | { readonly kind: "rejected"; readonly note?: string };

/** What the author chose, or nothing when the answer doesn't fit the question. */
export function readSubagentDrawAnswer(
  set: AgentQuestion,
  answer: AgentQuestionAnswer,
): SubagentDrawChoice | undefined {
  const [selection, ...others] = answer.selections;
  if (!set.draw || !selection || others.length > 0 || answer.questionSetId !== set.id) {
    return undefined;
  }
  if (selection.questionId !== set.questions[0]?.id) return undefined;

  const pick = onlyPick(selection);
  const note = selection.text?.trim();
  // A missing text gives an undefined note and is fine, but a text of blanks alone trims to an
  // empty string and voids the whole answer.
  if (pick === undefined || note === "") return undefined;
  const remark = note === undefined ? {} : { note };

  const candidate = set.draw.candidates.find(({ optionId }) => optionId === pick);
  if (candidate) return { kind: "selected", candidate, ...remark };
  // An id that is neither a candidate's nor the rejecting option's ends here as undefined.
  return pick === drawRejectOptionId(set) ? { kind: "rejected", ...remark } : undefined;
}

function onlyPick({ optionId, optionIds }: AgentQuestionSelection): string | undefined {
  // A list of one counts the same as a single `optionId`; an empty or longer list gives no pick.
  const picks = optionIds ?? (optionId === null ? [] : [optionId]);
  return picks.length === 1 ? picks[0] : undefined;
}
