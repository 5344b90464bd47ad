import type { ContentRevision } from "@/domain/agent/revisions";
import { agentTargetLane } from "@/domain/agent/targets";
import type { Collision } from "@/domain/core/text/merge/collision";
import { mergeInOrder } from "@/domain/core/text/merge/in-order";
import { type AgentProposalDocumentWrite, documentLane } from "@/domain/proposals/changes";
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

/**
 * A write as it applies to a text that has changed since the proposal was staged, also by `later`
 * proposals that were accepted first.
 */
export function currentWrite<
  Write extends Pick<AgentProposalDocumentWrite, "target" | "beforeContent" | "finalContent">,
>(
  write: Write,
  { content, revision }: CurrentText,
  later: readonly AgentProposal[],
): CurrentWrite<Write> {
  const { finalContent } = write;
  const lane = documentLane(write.target);
  const laterWrites = later.flatMap(({ documentWrites }) =>
    documentWrites.filter(({ target }) => documentLane(target) === lane),
  );
  const merged = mergeInOrder(textChange(write), content, laterWrites.map(textChange));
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

const textChange = ({
  beforeContent,
  finalContent,
}: Pick<AgentProposalDocumentWrite, "beforeContent" | "finalContent">) => ({
  before: beforeContent ?? "",
  after: finalContent,
});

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
