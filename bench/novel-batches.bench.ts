import type { LongWorkspaceIndex } from "@/domain/novels/long-index";
import { parseLongWorkspaceIndex } from "@/domain/novels/rules/index-validation";
import { planLongWorkspaceOperationBatchV1 } from "@/domain/proposals/batches/batch-planning";
import { durableLongOperationBatch } from "@/domain/proposals/batches/durable-batch";
import { committing, renaming } from "../tests/support/works/novel-changes";
import type { Bench } from "./run";
import { storedNovel } from "./stored-novel";

/** Plans an agent's most frequent changes, from the whole index to the stored batch. */
const PROPOSALS = {
  "propose a new title": (novel: LongWorkspaceIndex) =>
    renaming(novel, novel.plot.chapterCards.at(-1)?.id ?? ""),
  "propose a commit of three chapters": (novel: LongWorkspaceIndex) =>
    committing(
      novel,
      novel.plot.chapterCards.slice(-3).map(({ id }) => id),
    ),
};

const bench: Bench = async (compare) => {
  const [long, short] = [storedNovel(3000, 3), storedNovel(300, 3)];
  const stored = JSON.parse(JSON.stringify(long));
  for (const [what, change] of Object.entries(PROPOSALS)) {
    const propose = (novel: LongWorkspaceIndex) => () =>
      durableLongOperationBatch(planLongWorkspaceOperationBatchV1(change(novel)));
    const ours = ["in 3,000 chapters", propose(long)] as const;
    await compare({
      what,
      ours,
      beside: ["to check the whole index", () => parseLongWorkspaceIndex(stored)],
    });
    await compare({ what, ours, beside: ["in 300 chapters", propose(short)] });
  }
};
export default bench;
