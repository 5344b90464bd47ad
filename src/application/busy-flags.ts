/** What is going on in the app. Only the gate sets these, and only the selectors below read them. */
export interface BusyFlags {
  readonly phase: "booting" | "ready" | "error";
  /** The open document, the conversation, a work or the models are being switched or rewritten. */
  readonly isSwitchingWorkspace: boolean;
  readonly activeRunId: string | null;
  /** An edited prompt is replacing the end of the conversation. */
  readonly conversationRewritePending: boolean;
  /** A proposal is being applied or undone. The author may go on typing. */
  readonly isApplyingProposal: boolean;
  /** A proposal replaces or removes the open document, and the editor does not show the result yet. */
  readonly isOpenDocumentStale: boolean;
  /** The proposals whose decision is queued or running. */
  readonly agentProposalActionIds: readonly string[];
  /** The questions whose answer or cancellation is being stored. */
  readonly agentQuestionActionIds: readonly string[];
}

export const INITIAL_BUSY_FLAGS: BusyFlags = {
  phase: "booting",
  isSwitchingWorkspace: false,
  activeRunId: null,
  conversationRewritePending: false,
  isApplyingProposal: false,
  isOpenDocumentStale: false,
  agentProposalActionIds: [],
  agentQuestionActionIds: [],
};

const ANY_CHANGE = ["isSwitchingWorkspace", "isApplyingProposal", "activeRunId"] as const;
const ANY_REVIEW = ["agentProposalActionIds", "agentQuestionActionIds"] as const;

/** What blocks what. Nothing at all begins before the workspace is open. */
const BLOCKED_BY = {
  read: [],
  typing: ["isSwitchingWorkspace", "isOpenDocumentStale"],
  "work-change": ANY_CHANGE,
  "conversation-change": [...ANY_CHANGE, ...ANY_REVIEW],
  "conversation-save": ["isSwitchingWorkspace"],
  "model-change": ANY_CHANGE,
  "model-choice": ["isSwitchingWorkspace"],
  prompt: ANY_CHANGE,
  "run-end": ["agentQuestionActionIds"],
  rewrite: [...ANY_CHANGE, ...ANY_REVIEW],
  // Decisions wait for each other in their own queue.
  "proposal-write": ["isSwitchingWorkspace"],
  "proposal-rejection": ["conversationRewritePending"],
  answer: ["isSwitchingWorkspace"],
  "resource-change": ["isSwitchingWorkspace"],
} as const satisfies Record<string, readonly Exclude<keyof BusyFlags, "phase">[]>;

export type Activity = keyof typeof BLOCKED_BY;

export function isBlocked(flags: BusyFlags, activity: Activity): boolean {
  return flags.phase !== "ready" || BLOCKED_BY[activity].some((flag) => isSet(flags[flag]));
}

export function canChangeWorkspace(flags: BusyFlags): boolean {
  return !isBlocked(flags, "work-change");
}

/** For a dialog that stays open, with its controls disabled, until its change has ended. */
export function isChangeInProgress(flags: BusyFlags): boolean {
  return flags.isSwitchingWorkspace || flags.isApplyingProposal;
}

/** For controls that look disabled during a run, but keep their look during a brief change. */
export function isRunActive(flags: BusyFlags): boolean {
  return flags.activeRunId !== null;
}

export function isOpenDocumentStale(flags: BusyFlags): boolean {
  return flags.isOpenDocumentStale;
}

export function isRewritePending(flags: BusyFlags): boolean {
  return flags.conversationRewritePending;
}

/** Whether any decision or answer is on its way to the disk. */
export function isReviewInProgress(flags: BusyFlags): boolean {
  return ANY_REVIEW.some((flag) => isSet(flags[flag]));
}

export function isProposalBusy(flags: BusyFlags, proposalId: string): boolean {
  return flags.agentProposalActionIds.includes(proposalId);
}

export function isQuestionBusy(flags: BusyFlags, questionSetId: string): boolean {
  return flags.agentQuestionActionIds.includes(questionSetId);
}

function isSet(flag: BusyFlags[keyof BusyFlags]): boolean {
  return Array.isArray(flag) ? flag.length > 0 : Boolean(flag);
}
