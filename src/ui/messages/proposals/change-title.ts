/*
 * Builds the short name of a change for a list of changes. The checks run from the most specific
 * to the general: a ledger commit, then pure deletions, then pure renames, and otherwise the
 * labels of the previews passed in.
 */
import { agentTargetLane } from "@/domain/agent/targets";
import type { AgentProposal } from "@/domain/proposals/proposal";
import type { AgentProposalDocumentPreview } from "./record-previews";
import { proposalObjectName } from "./target-labels";

const NAME_FIELDS = new Set(["title", "name"]);

/** Names the changed texts, or the ledger, which a commit records them in. A deletion and a rename say so, as they would read like an edit. */
export function changeTitle(
  proposal: AgentProposal,
  previews: readonly AgentProposalDocumentPreview[],
): string {
  const { operations, impactPreview } = proposal;
  if (operations.some(({ kind }) => kind === "continuity-commit")) return "连续性账本";
  // A function, so the lookup runs only for deletions and renames.
  const namesOfTargets = () => {
    const lanes = new Set(
      operations.flatMap((operation) =>
        operation.kind === "continuity-commit" ? [] : agentTargetLane(operation.target),
      ),
    );
    // Affected targets can include objects that no operation names; only those whose lane an
    // operation targets go into the title.
    const affected = impactPreview.affectedTargets.filter(({ target }) =>
      lanes.has(agentTargetLane(target)),
    );
    return joined(affected.map((one) => proposalObjectName(proposal, one)));
  };
  // `every` is true for an empty list, so the length check keeps a proposal without operations
  // from reading as a deletion.
  if (operations.length > 0 && operations.every(({ kind }) => kind === "delete")) {
    return `删除：${namesOfTargets()}`;
  }
  const renames = operations.every(
    (operation) =>
      operation.kind === "edit" && operation.changedFields.every((field) => NAME_FIELDS.has(field)),
  );
  if (operations.length > 0 && renames) return `改名：${namesOfTargets()}`;
  return joined(previews.map(({ documentLabel }) => documentLabel));
}

function joined(names: readonly string[]): string {
  // Repeated names appear once, in first-seen order. No names give an empty string, on which the
  // card model falls back to its heading.
  return [...new Set(names)].join("、");
}
