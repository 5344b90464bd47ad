import { revisionForContent } from "@/domain/agent/revisions";
import type { WritingAgentTarget } from "@/domain/agent/targets";
import type { AgentReadResult } from "@/domain/agent/workspace-port";

export interface ViewedText extends AgentReadResult {
  /** The text is that of a proposal which is not saved yet. */
  readonly unsaved?: true;
}

export function unsavedText(
  target: WritingAgentTarget,
  title: string,
  content: string,
  diagnostics: readonly string[],
): ViewedText {
  return {
    target,
    title,
    content,
    // Its proposal may be applied before the next one is staged, which then checks the file by this.
    revision: revisionForContent(content),
    complete: true,
    diagnostics,
    unsaved: true,
  };
}
