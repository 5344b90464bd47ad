/** What is going on in the app. Only the gate sets these, and only the selectors below read them. */
export interface BusyFlags {
  readonly phase: "booting" | "ready" | "error";
  /** The open document, the conversation, a work or the models are being switched or rewritten. */
  readonly isSwitchingWorkspace: boolean;
  readonly activeRunId: string | null;
}

export const INITIAL_BUSY_FLAGS: BusyFlags = {
  phase: "booting",
  isSwitchingWorkspace: false,
  activeRunId: null,
};

/** What blocks what. Nothing at all begins before the workspace is open. */
const BLOCKED_BY = {
  read: [],
  typing: ["isSwitchingWorkspace"],
  "work-change": ["isSwitchingWorkspace", "activeRunId"],
  "conversation-change": ["isSwitchingWorkspace", "activeRunId"],
  "model-change": ["isSwitchingWorkspace", "activeRunId"],
  "model-choice": ["isSwitchingWorkspace"],
} as const satisfies Record<string, readonly Exclude<keyof BusyFlags, "phase">[]>;

export type Activity = keyof typeof BLOCKED_BY;

export function isBlocked(flags: BusyFlags, activity: Activity): boolean {
  return flags.phase !== "ready" || BLOCKED_BY[activity].some((flag) => Boolean(flags[flag]));
}

export function canChangeWorkspace(flags: BusyFlags): boolean {
  return !isBlocked(flags, "work-change");
}

/** For a dialog that stays open, with its controls disabled, until its change has ended. */
export function isChangeInProgress(flags: BusyFlags): boolean {
  return flags.isSwitchingWorkspace;
}

/** For controls that look disabled during a run, but keep their look during a brief change. */
export function isRunActive(flags: BusyFlags): boolean {
  return flags.activeRunId !== null;
}
