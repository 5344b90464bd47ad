import { describe, expect, test } from "vitest";
import type { ProposalIntent } from "@/domain/agent/workspace-port";
import { QuillmereError } from "@/domain/core/app-error";
import { operationTargets } from "@/domain/proposals/changes";
import { objectTarget } from "@/domain/proposals/planning/long/targets";
import { ProposalTargetChangedError } from "@/domain/proposals/planning/merge/snapshot-changes";
import type { AgentProposal } from "@/domain/proposals/proposal";
import { ProposalCreationWaitsError } from "@/storage/proposals/errors";
import { type AgentRun, agentRunOn, longMetaEdit } from "../../../../tests/support/storage/staging";
import { seededChoices } from "../../../../tests/support/works/novel-edits";
import {
  type OrderedLists,
  type OrderedWork,
  orderedNovel,
  orderedStory,
} from "../../../../tests/support/works/ordered-works";

const WORKS = [
  ["a story", orderedStory],
  ["a novel", orderedNovel],
] as const;
const SEEDS = Array.from({ length: Number(process.env.MERGE_WALK_SEEDS ?? 6) }, (_, n) => n + 1);

interface Staged {
  readonly proposal: AgentProposal;
  /** What the agent saw, and what it wanted. */
  readonly base: OrderedLists;
  readonly result: OrderedLists;
}

describe.each(WORKS)("in %s", (_, open) => {
  test.each(SEEDS)("proposals are accepted in any order between edits (seed %i)", async (seed) => {
    const work = await open();
    const choose = seededChoices(seed * 7919);
    const runs = [await runOn(work, "run_a"), await runOn(work, "run_b")];
    const pending = new Set<Staged>();
    let applied = 0;
    for (let step = 0; step < 80; step += 1) {
      const action = choose(["stage", "stage", "stage", "accept", "accept", "reject", "edit"]);
      if (action === "edit") await work.editAsAuthor(choose, step).catch(ignoreRefusal);
      if (action === "stage") {
        if (choose([0, 1, 2]) === 0)
          runs.splice(0, 2, await runOn(work, `run_${step}`), choose(runs));
        const staged = await stage(work, choose(runs), () => work.randomIntent(choose, step));
        if (staged) pending.add(staged);
      }
      if (action === "accept" && pending.size > 0) {
        const staged = choose([...pending]);
        pending.delete(staged);
        if (await acceptAndCheck(work, choose(runs), staged)) applied += 1;
      }
      if (action === "reject" && pending.size > 0) {
        const staged = choose([...pending]);
        const isRejected = await choose(runs)
          .reject(staged.proposal)
          .then(() => true, ignoreRefusal);
        if (isRejected) pending.delete(staged);
      }
    }
    expect(applied).toBeGreaterThan(3);
  });

  test.each(["4321", "2413", "3142", "4132", "1432"])(
    "a run's new objects keep their order when accepted as %s",
    async (sequence) => {
      const work = await open();
      const run = await runOn(work, "run_a");
      const ids = [1, 2, 3, 4].map((n) => work.newId(n));
      const proposals: AgentProposal[] = [];
      for (const id of ids) proposals.push(await run.stage(work.appending(id)));
      const before = (await work.lists())[work.mainList] ?? [];

      for (const n of sequence) await run.approve(proposals[Number(n) - 1] as AgentProposal);
      expect((await work.lists())[work.mainList]).toEqual([...before, ...ids]);
    },
  );

  test("deletes of two runs are both accepted, although one renumbers the other's", async () => {
    const work = await open();
    const [first = "", second = "", ...others] = (await work.lists())[work.mainList] ?? [];
    const [a, b] = [await runOn(work, "run_a"), await runOn(work, "run_b")];
    const proposals = [await a.stage(work.deleting(first)), await b.stage(work.deleting(second))];
    for (const proposal of proposals) await a.approve(proposal);
    expect((await work.lists())[work.mainList]).toEqual(others);
  });
});

test("a swap of two chapters is refused once the one between them is another", async () => {
  const work = await orderedNovel();
  const ordering = (...numbers: number[]) =>
    longMetaEdit(objectTarget("volume", "volume_1"), {
      chapter_order: numbers.map((n) => `chapter_${n}`),
    });
  const [a, b] = [await runOn(work, "run_a"), await runOn(work, "run_b")];
  const swap = await a.stage(ordering(3, 2, 1, 4, 5));
  await b.approve(await b.stage(ordering(1, 4, 3, 2, 5)));
  await expect(a.approve(swap)).rejects.toThrow(ProposalTargetChangedError);
});

function runOn({ storage, workspaceType, projectId }: OrderedWork, runId: string) {
  return agentRunOn(storage, workspaceType, projectId, runId);
}

function ignoreRefusal(failure: unknown): void {
  if (!(failure instanceof QuillmereError)) throw failure;
}

async function stage(
  work: OrderedWork,
  run: AgentRun,
  intent: () => Promise<ProposalIntent>,
): Promise<Staged | undefined> {
  // A random request may name what the run's own proposals have deleted, or break a rule.
  const proposal = await intent()
    .then((chosen) => run.stage(chosen))
    .catch(() => undefined);
  return proposal && { proposal, ...(await work.plannedLists(proposal, run)) };
}

/** Whether it was applied. Otherwise it has changed nothing, and waits for another or is a conflict. */
async function acceptAndCheck(work: OrderedWork, run: AgentRun, staged: Staged): Promise<boolean> {
  const { proposal, base, result } = staged;
  const before = await work.lists();
  const failure = await run.approve(proposal).then(
    () => undefined,
    (cause) => cause,
  );
  const after = await work.lists();
  if (failure) {
    const { workspaceType, projectId, id } = proposal;
    const { status } = await work.storage.agent.proposals.load(workspaceType, projectId, id);
    const waits = failure instanceof ProposalCreationWaitsError;
    if (proposal.operations.some(({ kind }) => kind !== "delete")) {
      expect(String(failure), "The creation that it needs is gone.").not.toContain("已被拒绝");
    }
    expect(status, String(failure)).toBe(waits ? "pending" : "conflict");
    expect(after).toEqual(before);
    return false;
  }

  const namedBy = (kind: string) =>
    proposal.operations
      .filter((operation) => operation.kind === kind)
      .flatMap(operationTargets)
      .map(({ id }) => id);
  const deleted = new Set(namedBy("delete"));
  const expected = [
    ...idsIn(before).filter((id) => !deleted.has(id)),
    ...new Set(namedBy("create")),
  ];
  expect(idsIn(after).sort()).toEqual(expected.sort());

  // Two objects change places exactly when the proposal showed that they would.
  const [shownBefore, shownAfter, actual] = [pairsIn(base), pairsIn(result), pairsIn(after)];
  for (const pair of pairsIn(before)) {
    const swapped = pair.split(" < ").reverse().join(" < ");
    const isSwapShown = shownBefore.has(pair) && shownAfter.has(swapped);
    expect(actual, proposal.targetLane).not.toContain(isSwapShown ? pair : swapped);
  }
  return true;
}

function idsIn(lists: OrderedLists): string[] {
  return Object.values(lists).flat();
}

function pairsIn(lists: OrderedLists): ReadonlySet<string> {
  return new Set(
    Object.values(lists).flatMap((ids) =>
      ids.flatMap((id, place) => ids.slice(place + 1).map((later) => `${id} < ${later}`)),
    ),
  );
}
