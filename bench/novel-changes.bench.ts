import { longVolumeChapterIds } from "@/domain/novels/changes/chapter-order";
import {
  applyLongStructureMutation,
  type LongStructureMutation,
} from "@/domain/novels/changes/structure-mutations";
import { longChapterBodyFileId } from "@/domain/novels/files/long-files";
import type { LongWorkspaceIndex } from "@/domain/novels/long-index";
import { parseLongWorkspaceIndex } from "@/domain/novels/rules/index-validation";
import { meanOfTen } from "./compare";
import type { Bench } from "./run";
import { storedNovel } from "./stored-novel";

// One after the other, as an author works: each edit starts from what the last one gave.
const EDITS_IN_A_ROW = 4;

/** All of them on the last chapter but one, which the ledger has not recorded. */
const EDITS: Record<string, (novel: LongWorkspaceIndex) => LongStructureMutation> = {
  rename: (novel) => {
    const chapter = lateChapter(novel);
    const title = `${chapter.expectedTitle}（改）`;
    return {
      type: "update-chapter",
      ...chapter,
      title,
      primaryArcId: chapter.expectedPrimaryArcId,
    };
  },
  move: (novel) => {
    const bodies = longVolumeChapterIds(novel, novel.plot.volumes.at(-1)?.id ?? "").map(
      longChapterBodyFileId,
    );
    return {
      type: "reorder-chapters",
      expectedDocumentIds: bodies,
      documentIds: [...bodies.slice(0, -2), ...bodies.slice(-2).reverse()],
    };
  },
  delete: (novel) => ({ type: "delete-chapter", ...lateChapter(novel) }),
};

const bench: Bench = async (compare) => {
  const [large, small] = [storedNovel(3000, 10), storedNovel(300, 10)];
  const stored: unknown = JSON.parse(JSON.stringify(large));
  for (const [edit, editOf] of Object.entries(EDITS)) {
    const what = `${edit} ${EDITS_IN_A_ROW} chapters`;
    const ours = ["in a novel of 3,000", () => editInARow(large, editOf)] as const;
    await compare({
      what,
      ours,
      beside: ["in a novel of 300", meanOfTen(() => editInARow(small, editOf))],
    });
    await compare({
      what,
      ours,
      beside: ["to check the novel each time", () => checkInARow(stored)],
    });
  }
};
export default bench;

function editInARow(
  novel: LongWorkspaceIndex,
  editOf: (novel: LongWorkspaceIndex) => LongStructureMutation,
): number {
  let index = parseLongWorkspaceIndex({ ...novel }); // resets the edits of the previous row
  const begun = performance.now();
  for (let edits = 0; edits < EDITS_IN_A_ROW; edits += 1) {
    const context = { now: "2026-02-02T08:00:00.000Z", nextId: String };
    index = applyLongStructureMutation(index, index.updatedAt, editOf(index), context).index;
  }
  return performance.now() - begun;
}

function checkInARow(stored: unknown): void {
  for (let edits = 0; edits < EDITS_IN_A_ROW; edits += 1) parseLongWorkspaceIndex(stored);
}

function lateChapter(novel: LongWorkspaceIndex) {
  const card = novel.plot.chapterCards.at(-2);
  if (!card) throw new Error("The novel has no such chapter.");
  const { id, title, primaryArcId } = card;
  return { chapterCardId: id, expectedTitle: title, expectedPrimaryArcId: primaryArcId };
}
