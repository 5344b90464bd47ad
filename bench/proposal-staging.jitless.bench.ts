import { chapterTarget } from "@/domain/proposals/planning/long/targets";
import type { AgentProposal } from "@/domain/proposals/proposal";
import { agentRunOn, deleting, longMetaEdit } from "../tests/support/storage/staging";
import type { Bench } from "./run";
import { largeNovel } from "./saved-rename";

/** From an agent's tool call to its stored proposal, in the novel of 3,000 chapters. */
const proposalStaging: Bench = async (compare) => {
  const { storage, projectId, text, savedRename } = await largeNovel();
  const body = chapterTarget("chapter_3000", "body");
  const run = await agentRunOn(storage, "long", projectId, "run_staging");

  // Rejected afterwards, so that every staging starts from the index that the last rename stored.
  const staging = (stage: () => Promise<AgentProposal>) => async () => {
    const start = performance.now();
    const proposal = await stage();
    const time = performance.now() - start;
    await run.reject(proposal);
    return time;
  };
  const tasks = {
    "stage an edit of a chapter": () => run.rewrite(body, `${text}灯灭了。`, text),
    "stage a new title": () => run.stage(longMetaEdit(body, { title: "新标题" })),
    "stage the delete of a chapter": () => run.stage(deleting(body)),
  };
  for (const [what, stage] of Object.entries(tasks)) {
    await compare({
      what,
      ours: ["in 3,000 chapters", staging(stage)],
      beside: ["a saved rename", savedRename],
    });
  }
};
export default proposalStaging;
