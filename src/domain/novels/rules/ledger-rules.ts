import { byId } from "@/domain/core/lists/by-id";
import { memoizeWeakly } from "@/domain/core/memoize-weakly";
import type { ReportIssue } from "@/domain/core/schema";
import { beatChapters } from "@/domain/novels/beat-chapters";
import { placesOfChapterFiles } from "@/domain/novels/chapters";
import {
  commitsByChapter,
  indexLedgerCommitMemberships,
  type LongLedgerCommit,
  longLedgerCommitContainsChapter,
} from "@/domain/novels/ledger/commits";
import type { LongPlot, LongWorkspaceIndex } from "@/domain/novels/long-index";
import { orderedLongChapters } from "@/domain/novels/reading-order";
import { validateIds } from "./list-rules";
import { memoizedRule } from "./memoized-rule";
import { beatsById } from "./placed-beats";

type Commits = readonly LongLedgerCommit[];

/** The commits, and what they decide on. */
interface Decisions {
  readonly commits: Commits;
  readonly placements: LongPlot["narrativePlacements"];
  readonly threads: LongPlot["foreshadowing"];
}

/** The commits must agree with the commit ids on chapters, placements and beats. */
export function validateLedger(index: LongWorkspaceIndex, addIssue: ReportIssue): void {
  const { commits } = index.ledger;
  const { chapterCards, narrativePlacements: placements, foreshadowing: threads } = index.plot;
  validateSequence({ commits }, addIssue);
  validateMemberships({ commits, chapterCards }, addIssue);
  validateRecordedChapters(index, addIssue);
  validateDecisionsBothWays({ commits, placements, threads }, addIssue);
}

const validateSequence = memoizedRule(({ commits }: Pick<Decisions, "commits">, addIssue) => {
  validateIds(commits, ["ledger", "commits"], "ledger commit id", addIssue);
  commits.forEach(({ sequence }, i) => {
    const before = commits[i - 1];
    if (before && sequence <= before.sequence) {
      addIssue(
        ["ledger", "commits", i, "sequence"],
        "Ledger record sequence must be strictly increasing and stored in order.",
      );
    }
  });
});

const validateMemberships = memoizedRule(
  (
    { commits, chapterCards }: Pick<Decisions, "commits"> & Pick<LongPlot, "chapterCards">,
    addIssue,
  ) => {
    indexLedgerCommitMemberships(commits, byId(chapterCards), addIssue);
  },
);

function validateRecordedChapters(
  { plot, chapters, ledger }: LongWorkspaceIndex,
  addIssue: ReportIssue,
): void {
  const places = placesOfChapterFiles(chapters);
  const covering = commitsByChapter(ledger.commits);
  let recordedThrough: string | null = null;
  let unbroken = true;
  for (const { id } of orderedLongChapters({ plot })) {
    const commit = covering.get(id);
    unbroken &&= commit !== undefined;
    if (unbroken) recordedThrough = id;

    const i = places.get(id);
    if (i !== undefined && chapters[i]?.commitId !== (commit?.id ?? null)) {
      addIssue(["chapters", i, "commitId"], "Chapter record id must match its ledger record.");
    }
  }
  if (ledger.committedThroughChapterId !== recordedThrough) {
    addIssue(
      ["ledger", "committedThroughChapterId"],
      "Committed-through chapter must match the highest contiguous recorded chapter.",
    );
  }
}

const validateDecisionsBothWays = memoizedRule((decisions: Decisions, addIssue) => {
  validateDecisions(decisions, addIssue);
  validateBindings(decisions, addIssue);
});

/** Each commit decides placements and beats of its own chapters. */
function validateDecisions(
  { commits, placements, threads }: Decisions,
  addIssue: ReportIssue,
): void {
  const chapterOf = beatChapters({ narrativePlacements: placements });
  const [placementOf, beats] = [byId(placements), beatsById(threads)];
  const covering = commitsByChapter(commits);
  // This linear search runs only for an invalid ledger.
  const covers = (commit: LongLedgerCommit, chapterId: string) =>
    covering.get(chapterId) === commit || longLedgerCommitContainsChapter(commit, chapterId);

  const placementFaults = (commit: LongLedgerCommit, id: string) => {
    const placement = placementOf.get(id);
    if (!placement) return ["Ledger placement decision must reference an existing placement."];
    const faults: string[] = [];
    if (!covers(commit, placement.chapterCardId)) {
      faults.push("Ledger placement decision must belong to the committed chapter.");
    }
    if (placement.commitId !== commit.id) {
      faults.push("Ledger placement decision must carry the same commit id.");
    }
    return faults;
  };
  const beatFaults = (commit: LongLedgerCommit, id: string) => {
    const beat = beats.get(id)?.beat;
    if (!beat) return ["Ledger beat decision must reference an existing beat."];
    const faults: string[] = [];
    if (!covers(commit, chapterOf(beat) ?? "")) {
      faults.push("Ledger beat decision must resolve to and belong to the committed chapter.");
    }
    if (beat.commitId !== commit.id) {
      faults.push("Ledger beat decision must carry the same commit id.");
    }
    return faults;
  };

  const lists = [
    ["placementIds", placementFaults],
    ["foreshadowingBeatIds", beatFaults],
  ] as const;
  commits.forEach((commit, i) => {
    for (const [list, faultsOf] of lists) {
      commit[list].forEach((id, j) => {
        for (const fault of faultsOf(commit, id))
          addIssue(["ledger", "commits", i, list, j], fault);
      });
    }
  });
}

const PLACEMENT_MESSAGES = {
  undecided: "Every placement in a committed chapter must be decided by that chapter commit.",
  early: "A placement in an uncommitted chapter cannot reference a ledger commit.",
  unknown: "Placement commit id must reference an indexed ledger commit.",
  unlisted: "Committed placement must be indexed by its ledger commit.",
};

const BEAT_MESSAGES: typeof PLACEMENT_MESSAGES = {
  undecided:
    "Every foreshadowing beat in a committed chapter must be decided by that chapter commit.",
  early: "A foreshadowing beat without a committed chapter cannot reference a ledger commit.",
  unknown: "Foreshadowing beat commit id must reference an indexed ledger commit.",
  unlisted: "Committed foreshadowing beat must be indexed by its ledger commit.",
};

/** Everything in a recorded chapter carries its commit, and nothing elsewhere carries one. */
function validateBindings(
  { commits, placements, threads }: Decisions,
  addIssue: ReportIssue,
): void {
  const chapterOf = beatChapters({ narrativePlacements: placements });
  const [commitOf, commitOfChapter] = [byId(commits), commitsByChapter(commits)];
  const faultsOf = (
    { id, commitId }: { readonly id: string; readonly commitId: string | null },
    chapterId: string | null,
  ) => {
    const faults: (keyof typeof PLACEMENT_MESSAGES)[] = [];
    const covering = commitOfChapter.get(chapterId ?? "");
    if (covering && commitId !== covering.id) faults.push("undecided");
    if (commitId === null) return faults;
    if (!covering) faults.push("early");
    const commit = commitOf.get(commitId);
    if (!commit) faults.push("unknown");
    else if (!decides(commits, commit, id)) faults.push("unlisted");
    return faults;
  };
  placements.forEach((placement, i) => {
    for (const fault of faultsOf(placement, placement.chapterCardId)) {
      addIssue(["plot", "narrativePlacements", i, "commitId"], PLACEMENT_MESSAGES[fault]);
    }
  });
  for (const { beat, place } of beatsById(threads).values()) {
    for (const fault of faultsOf(beat, chapterOf(beat))) {
      addIssue([...place, "commitId"], BEAT_MESSAGES[fault]);
    }
  }
}

/** These linear searches run only for an invalid ledger. */
function decides(commits: Commits, commit: LongLedgerCommit, id: string): boolean {
  return (
    commitsByDecision(commits).get(id) === commit ||
    commit.placementIds.includes(id) ||
    commit.foreshadowingBeatIds.includes(id)
  );
}

const commitsByDecision = memoizeWeakly((commits: Commits) => {
  const deciding = new Map<string, LongLedgerCommit>();
  for (const commit of commits) {
    for (const id of commit.placementIds) deciding.set(id, commit);
    for (const id of commit.foreshadowingBeatIds) deciding.set(id, commit);
  }
  return deciding;
});
