import { grouped } from "@/domain/core/lists/grouped";
import type { LongForeshadowingBeat } from "@/domain/novels/foreshadowing";
import type { LongNarrativePlacement } from "@/domain/novels/plot";
import type { OldBeat, OldCommit, OldPlacement } from "./version-2-records";

export interface LedgerDecisions {
  onPlacement(placement: OldPlacement): Pick<LongNarrativePlacement, "status" | "commitId">;
  onBeat(beat: OldBeat): Pick<LongForeshadowingBeat, "chapterCardId" | "status" | "commitId">;
}

/**
 * What became of each planned scene and beat.
 *
 * Old commits verified beats and left everything else open. Today the commit of a chapter decides
 * all that was planned for it: what was told is committed, the rest is missed.
 */
export function ledgerDecisions(commits: readonly OldCommit[]): LedgerDecisions {
  const commitOfChapter = new Map<string | null, OldCommit>(
    commits.flatMap((commit) => commit.chapterCardIds.map((id) => [id, commit] as const)),
  );
  const verified = commits.flatMap((commit) =>
    commit.verifiedForeshadowBeatIds.map((beatId) => ({ beatId, commit })),
  );
  const verifiedBeats = grouped(verified, ({ beatId }) => beatId);

  return {
    onPlacement({ chapterCardId, status }) {
      const isTold = status === "landed";
      const commit = commitOfChapter.get(chapterCardId);
      if (!commit) return { status: isTold ? "written" : "planned", commitId: null };
      return { status: isTold ? "committed" : "missed", commitId: commit.id };
    },
    onBeat({ id, chapterCardId }) {
      const ofChapter = commitOfChapter.get(chapterCardId);
      const verifying = verifiedBeats.get(id)?.map(({ commit }) => commit) ?? [];
      if (ofChapter && verifying.includes(ofChapter)) {
        return { chapterCardId, status: "committed", commitId: ofChapter.id };
      }
      // Planned for no chapter, or told elsewhere than planned: it belongs where it was verified.
      const [commit] = verifying;
      if (commit) {
        const { checkpointChapterId, id: commitId } = commit;
        return { chapterCardId: checkpointChapterId, status: "committed", commitId };
      }
      if (ofChapter) return { chapterCardId, status: "missed", commitId: ofChapter.id };
      return { chapterCardId, status: "planned", commitId: null };
    },
  };
}
