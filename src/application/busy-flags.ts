/** What is going on in the app. The gate sets these; `isBlocked` says what they keep out. */
export interface BusyFlags {
  readonly phase: "booting" | "ready" | "error";
  /** The open document, the conversation, a work or the models are being switched or rewritten. */
  readonly isSwitchingWorkspace: boolean;
  readonly activeRunId: string | null;
  /** An edited prompt is replacing the end of the conversation. */
  readonly conversationRewritePending: boolean;
  /** A proposal is being applied or undone. The author may go on typing. */
  readonly isApplyingProposal: boolean;
  /**
   * A proposal changes or removes the open document, and the editor does not show the result yet. What
   * is typed meanwhile is not saved, but carried over to the result.
   */
  readonly isOpenDocumentStale: boolean;
  /** That proposal removes, moves or locks the open document, which therefore takes no text. */
  readonly isOpenDocumentMoving: boolean;
  /** A library is being opened, closed or changed, or one of its proposals decided. */
  readonly libraryPending: boolean;
  /** A library, a group or an entry is being created or saved from outside the library's pages. */
  readonly isMutatingCatalog: boolean;
  /** The official service's models are being managed, which may wait for the network. */
  readonly modelManagementPending: boolean;
  /** A sync request is running. The author may go on typing. */
  readonly syncPending: boolean;
  /**
   * A sync or an install has begun to write. Until its end, all that is shown but the open text may be
   * older than the disk, so nothing else may be saved.
   */
  readonly isSyncWriting: boolean;
  /** The proposals whose decision is queued or running. */
  readonly agentProposalActionIds: readonly string[];
  /** The questions whose answer or cancellation is being stored. */
  readonly agentQuestionActionIds: readonly string[];
  /** The team catalog is being loaded or changed, or a team is being imported or exported. */
  readonly agentTeamPending: boolean;
  /** Equals `activeRunId` while a team member is being drafted. */
  readonly agentTeamAuthoringRunId: string | null;
  /** The data of short-story analysis is being loaded or changed, or an analysis is running. */
  readonly shortAnalysisBusy: boolean;
}

export const INITIAL_BUSY_FLAGS: BusyFlags = {
  phase: "booting",
  isSwitchingWorkspace: false,
  activeRunId: null,
  conversationRewritePending: false,
  isApplyingProposal: false,
  isOpenDocumentStale: false,
  isOpenDocumentMoving: false,
  libraryPending: false,
  isMutatingCatalog: false,
  modelManagementPending: false,
  syncPending: false,
  isSyncWriting: false,
  agentProposalActionIds: [],
  agentQuestionActionIds: [],
  agentTeamPending: false,
  agentTeamAuthoringRunId: null,
  shortAnalysisBusy: false,
};

const LIBRARY_CHANGE = ["libraryPending", "isMutatingCatalog"] as const;
const REPLACEMENT = ["isSwitchingWorkspace", "isSyncWriting"] as const;
const LOCAL_CHANGE = [
  ...LIBRARY_CHANGE,
  ...REPLACEMENT,
  "isApplyingProposal",
  "activeRunId",
] as const;
const ANY_CHANGE = [...LOCAL_CHANGE, "syncPending"] as const;
const ANY_REVIEW = ["agentProposalActionIds", "agentQuestionActionIds"] as const;

/** What blocks what. Nothing at all begins before the workspace is open. */
const BLOCKED_BY = {
  read: [],
  typing: ["isSwitchingWorkspace", "isOpenDocumentMoving"],
  "work-change": ANY_CHANGE,
  "conversation-change": [...ANY_CHANGE, ...ANY_REVIEW],
  "conversation-save": REPLACEMENT,
  "model-change": [...ANY_CHANGE, "modelManagementPending"],
  "model-write": ANY_CHANGE,
  "model-choice": [...LIBRARY_CHANGE, ...REPLACEMENT, "syncPending"],
  prompt: ANY_CHANGE,
  // A sync takes a while, and touches no unsent prompt.
  "prompt-typing": ["libraryPending", "isSwitchingWorkspace", "activeRunId"],
  "run-end": ["agentQuestionActionIds"],
  rewrite: [...ANY_CHANGE, ...ANY_REVIEW],
  // Decisions wait for each other in their own queue.
  "proposal-write": REPLACEMENT,
  "proposal-rejection": ["conversationRewritePending"],
  answer: REPLACEMENT,
  "resource-change": REPLACEMENT,
  "library-change": ANY_CHANGE,
  // What is typed over a text that a sync has changed is carried over when it is saved.
  "library-typing": [...LIBRARY_CHANGE, "isSwitchingWorkspace", "isOpenDocumentMoving"],
  // Approving and rejecting, which go on during a run.
  "library-edit": [...LIBRARY_CHANGE, ...REPLACEMENT, "syncPending"],
  "library-settings": ["libraryPending"],
  "team-operation": ["agentTeamPending"],
  "team-mode": [...LIBRARY_CHANGE, ...REPLACEMENT, "syncPending"],
  "team-draft": [
    "libraryPending",
    ...REPLACEMENT,
    "activeRunId",
    "agentTeamPending",
    "syncPending",
  ],
  "analysis-change": ["shortAnalysisBusy", "activeRunId", "syncPending"],
  "analysis-run": [...ANY_CHANGE, "shortAnalysisBusy"],
  // Both also carry the models.
  sync: [...LOCAL_CHANGE, "modelManagementPending", "agentProposalActionIds"],
  "sync-write": [...LOCAL_CHANGE, "modelManagementPending", ...ANY_REVIEW],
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
  return flags.isSwitchingWorkspace || flags.isApplyingProposal || flags.libraryPending;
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

export function isTeamOperationPending(flags: BusyFlags): boolean {
  return flags.agentTeamPending;
}

export function isDraftingTeamMember(flags: BusyFlags): boolean {
  return flags.agentTeamAuthoringRunId !== null;
}

export function isLibraryPending(flags: BusyFlags): boolean {
  return flags.libraryPending;
}

export function isMutatingCatalog(flags: BusyFlags): boolean {
  return flags.isMutatingCatalog;
}

export function isModelManagementPending(flags: BusyFlags): boolean {
  return flags.modelManagementPending;
}

export function isSyncPending(flags: BusyFlags): boolean {
  return flags.syncPending;
}

export function isAnalysisBusy(flags: BusyFlags): boolean {
  return flags.shortAnalysisBusy;
}

/** Busy with a brief change, as opposed to an analysis, which may take hours. */
export function isAnalysisSaving(flags: BusyFlags): boolean {
  return flags.shortAnalysisBusy && flags.activeRunId === null;
}

/** Whether a run or a sync keeps the analysis data from being loaded or changed. */
export function isAnalysisBlocked(flags: BusyFlags): boolean {
  return isBlocked({ ...flags, shortAnalysisBusy: false }, "analysis-change");
}

function isSet(flag: BusyFlags[keyof BusyFlags]): boolean {
  return Array.isArray(flag) ? flag.length > 0 : Boolean(flag);
}
