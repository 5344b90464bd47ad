import type { WritingAgentEvent } from "@/domain/agent/run-events";

/** What the screens show of the latest run, beside its messages. */
export interface RunState {
  /** The last 200 events, without the reply's text. */
  readonly liveAgentEvents: readonly WritingAgentEvent[];
  /** The open document was too long to be sent whole. */
  readonly contextTruncated: boolean;
  readonly attachmentContextNotice: string | null;
}

export const EMPTY_RUN_STATE: RunState = {
  liveAgentEvents: [],
  contextTruncated: false,
  attachmentContextNotice: null,
};
