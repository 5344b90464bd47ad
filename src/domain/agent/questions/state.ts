/*
 * Keeps question sets with their outcome as immutable state: each function returns a new state, or
 * the given one when nothing may change. A set enters as pending through a pause or a load, and
 * leaves that status once, by an answer or a cancellation. Both ways out go through `settle`,
 * which refuses unknown and settled sets, and new entries are written by `withRequests`, which
 * keeps the order list and the records in step.
 */
import type { QuestionCancelReason } from "@/domain/agent/state-port";
import { validateQuestionResult } from "./fitting-answers";
import type { AgentQuestion, AgentQuestionAnswer } from "./questions";

/** The store's copy of the questions it has seen. A settled question is never reopened. */
export interface AgentQuestionState {
  /**
   * In the order in which the sets were first seen, which is what "newest" means to the lookups
   * below.
   */
  readonly orderedQuestionIds: readonly string[];
  readonly requestsById: Readonly<Record<string, AgentQuestionRequest>>;
}

export interface AgentQuestionRequest {
  readonly question: AgentQuestion;
  /**
   * Absent while pending, and also for a set that was loaded as already answered, since loading
   * stores the question alone.
   */
  readonly answer?: AgentQuestionAnswer;
  readonly cancellationReason?: QuestionCancelReason;
}

export const EMPTY_AGENT_QUESTION_STATE: AgentQuestionState = {
  orderedQuestionIds: [],
  requestsById: {},
};

/** A failed transition carries the state that it was given. */
export type QuestionTransition = { readonly state: AgentQuestionState } & (
  | { readonly ok: true; readonly request: AgentQuestionRequest }
  | { readonly ok: false; readonly reason: "missing" | "already-settled" | "answer-mismatch" }
);

export function pauseForAgentQuestion(
  state: AgentQuestionState,
  question: AgentQuestion,
): AgentQuestionState {
  // Pausing twice for the same set is harmless: a known id, pending or settled, gives back the
  // same state object.
  if (question.status !== "pending" || state.requestsById[question.id]) return state;
  return withRequests(state, [{ question }]);
}

export function answerAgentQuestion(
  state: AgentQuestionState,
  answer: AgentQuestionAnswer,
): QuestionTransition {
  // An answer that doesn't fit leaves the set pending, so another one can still be given.
  return settle(state, answer.questionSetId, ({ question }) =>
    validateQuestionResult(question, answer)
      ? { answer, question: { ...question, status: "answered", answeredAt: answer.answeredAt } }
      : null,
  );
}

export function cancelAgentQuestion(
  state: AgentQuestionState,
  questionSetId: string,
  cancellationReason: QuestionCancelReason,
): QuestionTransition {
  // The callback never returns null, so a cancellation can fail only as missing or already
  // settled.
  return settle(state, questionSetId, ({ question }) => ({
    cancellationReason,
    question: { ...question, status: "cancelled", answeredAt: null },
  }));
}

export function pendingAgentQuestionForRun(
  state: AgentQuestionState,
  runId: string,
): AgentQuestionRequest | null {
  return newestPending(state, (question) => question.runId === runId);
}

export function pendingAgentQuestionForProject(
  state: AgentQuestionState,
  projectId: string,
): AgentQuestionRequest | null {
  return newestPending(state, (question) => question.projectId === projectId);
}

export function settledAgentQuestionIds(state: AgentQuestionState): readonly string[] {
  return state.orderedQuestionIds.filter(
    (id) => state.requestsById[id]?.question.status !== "pending",
  );
}

export function replaceProjectAgentQuestions(
  state: AgentQuestionState,
  projectId: string,
  loaded: readonly AgentQuestion[],
): AgentQuestionState {
  // An id not seen before counts as open, so a loaded set is taken whatever its status, while one
  // settled here keeps its local outcome.
  const isOpen = ({ id }: AgentQuestion) =>
    (state.requestsById[id]?.question.status ?? "pending") === "pending";
  // Known sets that `loaded` doesn't mention stay as they are.
  const taken = loaded.filter((question) => question.projectId === projectId && isOpen(question));
  return withRequests(
    state,
    taken.map((question) => ({ question })),
  );
}

function settle(
  state: AgentQuestionState,
  id: string,
  settled: (pending: AgentQuestionRequest) => AgentQuestionRequest | null,
): QuestionTransition {
  const known = state.requestsById[id];
  if (!known) return { ok: false, reason: "missing", state };
  if (known.question.status !== "pending") return { ok: false, reason: "already-settled", state };
  const request = settled(known);
  if (!request) return { ok: false, reason: "answer-mismatch", state };
  return { ok: true, request, state: withRequests(state, [request]) };
}

function withRequests(
  state: AgentQuestionState,
  requests: readonly AgentQuestionRequest[],
): AgentQuestionState {
  const byId = Object.fromEntries(requests.map((request) => [request.question.id, request]));
  // A known id keeps its first place: adding b and c to the order a, b gives a, b, c. The spread
  // then lets the new request replace the old one.
  return {
    orderedQuestionIds: [...new Set([...state.orderedQuestionIds, ...Object.keys(byId)])],
    requestsById: { ...state.requestsById, ...byId },
  };
}

function newestPending(
  { orderedQuestionIds, requestsById }: AgentQuestionState,
  matches: (question: AgentQuestion) => boolean,
): AgentQuestionRequest | null {
  // Searches from the end, so the set seen last wins, regardless of `createdAt`.
  const id = orderedQuestionIds.findLast((known) => {
    const question = requestsById[known]?.question;
    return question?.status === "pending" && matches(question);
  });
  return id === undefined ? null : (requestsById[id] ?? null);
}
