// The words of the app and those of the records, for the same statuses.

export const exportedMessageStatus = {
  complete: "completed",
  cancelled: "stopped",
  error: "error",
} as const;

/**
 * Turns the exported words back: "cancelled" goes out as "stopped" and returns as "cancelled".
 */
export const receivedMessageStatus = {
  completed: "complete",
  stopped: "cancelled",
  error: "error",
} as const;

export const exportedToolStatus = {
  succeeded: "completed",
  failed: "error",
  cancelled: "stopped",
} as const;

/**
 * Tools need their own pair, since the record's "completed" is "succeeded" here but "complete" for
 * a message.
 */
export const receivedToolStatus = {
  completed: "succeeded",
  error: "failed",
  stopped: "cancelled",
} as const;

export const exportedSubagentStatus = {
  completed: "completed",
  failed: "error",
  skipped: "skipped",
  cancelled: "stopped",
} as const;

export const receivedSubagentStatus = {
  completed: "completed",
  error: "failed",
  skipped: "skipped",
  stopped: "cancelled",
} as const;

/**
 * Two statuses share "pending", so this map can't be reversed: a proposal that was "accepting" is
 * recorded as merely pending.
 */
export const exportedProposalStatus = {
  pending: "pending",
  accepting: "pending",
  applied: "accepted",
  rejected: "rejected",
  conflict: "conflict",
  error: "error",
} as const;
