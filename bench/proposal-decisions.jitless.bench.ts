import { composeProposals } from "@/application/compose-proposals";
import type { AgentProposal } from "@/domain/proposals/proposal";
import { chapterProposal, reservationOf } from "../tests/support/storage/stored-proposals";
import type { Task } from "./compare";
import type { Bench } from "./run";
import { largeNovel, peakHeap } from "./saved-rename";

/** Accepting and undoing the edit of one chapter among 3,000. */
const proposalDecisions: Bench = async (compare) => {
  const { storage, projectId, text, savedRename } = await largeNovel();
  const { agentState } = composeProposals(storage);
  let count = 0;
  async function stage(): Promise<AgentProposal> {
    count += 1;
    const { index } = await storage.longProjects.load(projectId);
    const edit = { chapter: 3000, before: text, after: `${text}灯灭了。` };
    return storage.agent.createProposal(chapterProposal(`proposal_${count}`, index, edit));
  }
  const accept = (proposal: AgentProposal) => agentState.approveProposal(reservationOf(proposal));
  const undo = (proposal: AgentProposal) => agentState.discardProposal(reservationOf(proposal));

  // Each follows a rename, so neither finds the revision of the index in the cache.
  async function measureAccept(measure: (task: Task) => Promise<number>): Promise<number> {
    let proposal = await stage();
    const result = await measure(async () => {
      proposal = await accept(proposal);
    });
    await undo(proposal);
    return result;
  }
  async function measureUndo(): Promise<number> {
    const proposal = await accept(await stage());
    await savedRename();
    return timeOf(() => undo(proposal));
  }

  const beside = ["a saved rename", savedRename] as const;
  await compare({
    what: "accept an edit",
    ours: ["in 3,000 chapters", () => measureAccept(timeOf)],
    beside,
  });
  await compare({ what: "undo it", ours: ["in 3,000 chapters", measureUndo], beside });
  await compare({
    what: "peak heap of an accept (MB, not ms)",
    ours: ["in 3,000 chapters", () => measureAccept(peakHeap)],
    beside: ["a saved rename", () => peakHeap(savedRename)],
  });
};

async function timeOf(task: Task): Promise<number> {
  const start = performance.now();
  await task();
  return performance.now() - start;
}

export default proposalDecisions;
