import { expect, test } from "vitest";
import { EMPTY_LONG_CONTINUITY_PROJECTION } from "@/domain/novels/ledger/continuity";
import type { LongWorkspaceIndex } from "@/domain/novels/long-index";
import { memoryPlatform } from "@/platform/memory/platform";
import { storageOn } from "../../../tests/support/storage/files";
import { smallNovel, WRITTEN_AT } from "../../../tests/support/works/small-novel";
import { loadLongLedgerProjections } from "./ledger-projections";

test("each commit adds to what the ledger knew, in the order of their numbers", async () => {
  const { backend, load } = await ledgerOf("structured");
  const projections = await load();
  expect(projections.get("commit_1")).toMatchObject({
    throughCommitId: "commit_1",
    facts: [{ factId: "fact_a", value: "旧" }, { factId: "fact_1" }],
    latestHandoff: { chapterCardId: "chapter_1", commitId: "commit_1" },
  });
  expect(projections.get("commit_2")).toMatchObject({
    facts: [{ factId: "fact_a", value: "新" }, { factId: "fact_1" }, { factId: "fact_2" }],
  });

  await backend.write(pathOf(1), JSON.stringify(record(2)));
  await expect(load()).rejects.toThrow("连续性记录与索引不一致，无法安全重建。");
  await expect(load(AbortSignal.abort(new Error("停")))).rejects.toThrow("停");
});

test("commits that keep their results in the chapters' files add nothing and are not read", async () => {
  const { load } = await ledgerOf("text_files");
  const projections = await load();
  expect(["commit_1", "commit_2", "commit_3"].map((id) => projections.get(id))).toEqual([
    EMPTY_LONG_CONTINUITY_PROJECTION,
    EMPTY_LONG_CONTINUITY_PROJECTION,
    undefined,
  ]);
});

const NOVEL = smallNovel([[1], [2]]);

async function ledgerOf(mode: "structured" | "text_files") {
  const device = memoryPlatform();
  await device.claimWorkspace();
  const { backend } = storageOn(device);
  const commits = NOVEL.ledger.commits.map((commit) => ({ ...commit, mode })).toReversed();
  const index: LongWorkspaceIndex = { ...NOVEL, ledger: { ...NOVEL.ledger, commits } };
  if (mode === "structured") {
    for (const n of [1, 2]) await backend.write(pathOf(n), JSON.stringify(record(n)));
  }
  const load = (signal?: AbortSignal) =>
    loadLongLedgerProjections(backend, NOVEL.bookId, index, signal);
  return { backend, load };
}

function pathOf(n: number): string {
  const file = NOVEL.ledger.commits[n - 1]?.recordFile.path;
  return `catalog-projects/long-books/${NOVEL.bookId}/${file}`;
}

function record(n: number) {
  const source = {
    sourceCommitId: `commit_${n}`,
    sourceChapterCardId: `chapter_${n}`,
    evidence: "一",
  };
  const fact = (factId: string, value: string) => ({
    after: { factId, domain: "plot", subjectId: NOVEL.bookId, field: factId, value, ...source },
  });
  const said = { status: "changed", note: "一" };
  return {
    schemaVersion: 3,
    id: `commit_${n}`,
    bookId: NOVEL.bookId,
    sequence: n,
    chapterCardId: `chapter_${n}`,
    committedAt: WRITTEN_AT,
    commitMessage: "一",
    chapterSummary: {
      timeline: "一",
      characterStates: "一",
      factionStates: "一",
      realmStates: "一",
      foreshadowingStates: "一",
      continuityNotes: "一",
    },
    committedThroughChapterId: `chapter_${n}`,
    placementChanges: [],
    foreshadowingBeatChanges: [],
    coverage: {
      character: said,
      plot: said,
      foreshadowing: said,
      world: said,
      knowledge: said,
      openLoops: said,
    },
    factChanges: [fact("fact_a", n === 1 ? "旧" : "新"), fact(`fact_${n}`, "一")],
    chapterOutputs: {
      characterState: "一",
      handoff: { summary: "一", mustCarry: [], nextChapterConstraints: [], openLoops: [] },
    },
  };
}
