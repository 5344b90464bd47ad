import type { ContentRevision } from "@/domain/agent/revisions";
import { agentTargetLane } from "@/domain/agent/targets";
import { mergeChange } from "@/domain/core/text/merge/change";
import type { Collision } from "@/domain/core/text/merge/collision";
import type { AgentProposalDocumentWrite } from "@/domain/proposals/changes";
import { agentProposalDocumentId } from "@/domain/proposals/documents";
import { ProposalTargetChangedError } from "@/domain/proposals/planning/merge/snapshot-changes";
import type { AgentProposal } from "@/domain/proposals/proposal";
import type { WorkFile } from "./removed-texts";

/** A text of today, with its revision. */
export interface CurrentText {
  readonly content: string;
  readonly revision: ContentRevision;
}

export interface CurrentWrite<Write> extends Collision {
  readonly write: Write;
}

/** A write as it applies to a text that has changed since the proposal was staged. */
export function currentWrite<
  Write extends Pick<AgentProposalDocumentWrite, "beforeContent" | "finalContent">,
>(write: Write, { content, revision }: CurrentText): CurrentWrite<Write> {
  const { beforeContent, finalContent } = write;
  const merged = mergeChange(beforeContent ?? "", finalContent, content);
  // A clear takes all that is there now, and nothing else may end as one.
  const clears = finalContent !== content && (finalContent === "" || merged.text === "");
  return {
    write: {
      ...write,
      baseRevision: revision,
      beforeContent: content,
      finalContent: clears ? finalContent : merged.text,
    },
    collides: clears || merged.collides,
    replaces: clears || merged.replaces,
  };
}

/** The removal of a text that goes with a deleted object, as the proposal's card can show it. */
export function removalOf(
  file: WorkFile,
  { content, revision }: CurrentText,
  proposal: AgentProposal,
): AgentProposalDocumentWrite {
  const named = proposal.impactPreview.affectedTargets.find(
    ({ target }) => agentProposalDocumentId(proposal, target) === file.id,
  );
  if (!named) throw new ProposalTargetChangedError();
  return {
    target: named.target,
    targetLane: agentTargetLane(named.target),
    title: named.title,
    baseRevision: revision,
    beforeContent: content,
    finalContent: "",
  };
}
