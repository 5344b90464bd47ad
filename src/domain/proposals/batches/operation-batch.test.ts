/*
 * Plans batches from a generated novel and checks their impact previews, the limits on warnings,
 * and the refusal of batches whose parts disagree. Two prepared changes, a renamed chapter and a
 * continuity commit, serve as valid starting points, and the cases spread them and spoil a part or
 * two. Planning is expected to throw on a bad batch, while the schema tests read the issues from
 * `safeParse`.
 */
import { describe, expect, it } from "vitest";
import { agentTargetLane } from "@/domain/agent/targets";
import { type Immutable, safeParse } from "@/domain/core/schema";
import { parseLongWorkspaceIndex } from "@/domain/novels/rules/index-validation";
import { previewWarnings } from "@/domain/proposals/changes";
import { generatedNovel } from "../../../../tests/support/works/novel";
import { committing, renaming } from "../../../../tests/support/works/novel-changes";
import { type LongChangeRequest, planLongWorkspaceOperationBatchV1 } from "./batch-planning";
import { droppedCommitsWarning } from "./impact-preview";
import type { LongTarget } from "./novel-targets";
import {
  type LongWorkspaceOperationBatch,
  longWorkspaceOperationBatchSchema,
} from "./operation-batch";
import type { LongWorkspaceDocumentWrite } from "./operations";

/**
 * The shared fixtures derive from this one index, so the cases must copy it and never change it in
 * place.
 */
const NOVEL = parseLongWorkspaceIndex(
  generatedNovel({ chapters: 6, volumes: 2, characters: 3, recorded: 2 }),
);
const LONG = { workspaceType: "long" } as const;
/**
 * The document that `RENAMING` edits. Its lane, `long:chapter:chapter_5:card`, recurs in the
 * expectations below.
 */
const CARD: LongTarget = { ...LONG, kind: "chapter", id: "chapter_5", document: "card" };
const RENAMING = renaming(NOVEL, "chapter_5");
const COMMITTING = committing(NOVEL, ["chapter_3", "chapter_4"]);

/**
 * Builds a write for a new document: `baseRevision` and `beforeContent` are both null, since the
 * schema refuses one without the other. The lane is derived from the target, so a case fails for
 * its own reason and not for a lane mismatch.
 */
function writeOf(target: LongTarget, finalContent = "新"): LongWorkspaceDocumentWrite {
  return {
    target,
    targetLane: agentTargetLane(target),
    title: "文稿",
    baseRevision: null,
    beforeContent: null,
    finalContent,
  };
}

describe("the preview of a planned change", () => {
  it("shows an edit as an update that needs no approval", () => {
    expect(planLongWorkspaceOperationBatchV1(RENAMING).impactPreview).toEqual({
      summary: "按大纲修改",
      destructive: false,
      requiresManualApproval: false,
      affectedTargets: [{ target: CARD, title: "灯灭", effect: "update" }],
      affectedTargetLanes: ["long:chapter:chapter_5:card"],
      createdCount: 0,
      updatedCount: 1,
      deletedCount: 0,
      warnings: [],
    });
  });

  // The card is both edited and invalidated here. It must be listed once, as invalidated, so two
  // targets come out rather than three and `updatedCount` falls from 1 to 0.
  it("asks for approval of what it makes void, and shows that once", () => {
    const body: LongTarget = { ...CARD, document: "body" };
    const { impactPreview } = planLongWorkspaceOperationBatchV1({
      ...RENAMING,
      invalidatedTargets: [CARD, body],
    });
    expect(impactPreview).toMatchObject({
      destructive: true,
      requiresManualApproval: true,
      updatedCount: 0,
      warnings: ["删除或失效会影响预览中列出的关联对象。"],
    });
    expect(impactPreview.affectedTargets.map(({ effect }) => effect)).toEqual([
      "invalidate",
      "invalidate",
    ]);
  });

  // The commit covers chapters 3 and 4, but its documents belong to the last of them, so both
  // lanes name `chapter_4`.
  it("lists the documents of a commit", () => {
    const { impactPreview } = planLongWorkspaceOperationBatchV1(COMMITTING);
    expect(impactPreview).toMatchObject({ destructive: false, updatedCount: 2 });
    expect(impactPreview.affectedTargetLanes).toEqual([
      "long:chapter:chapter_4:character_state",
      "long:chapter:chapter_4:handoff",
    ]);
  });

  it("stays within its limits when thousands of chapters change their plot point", () => {
    const novel = generatedNovel({ chapters: 1200, volumes: 1, characters: 1, recorded: 0 });
    const change = renaming(novel, "chapter_5");
    const { plot } = change.resultIndex;
    // Taking the arc from each card gives one warning per chapter, 1200 in all, which is more than
    // a preview lists.
    const chapterCards = plot.chapterCards.map((card) => ({ ...card, primaryArcId: null }));
    const { impactPreview } = planLongWorkspaceOperationBatchV1({
      ...change,
      resultIndex: { ...change.resultIndex, plot: { ...plot, chapterCards } },
    });
    // The closing note takes one of the 1000 places: 999 warnings are listed, and 1200 - 999
    // leaves the 201 that it counts.
    expect(impactPreview.warnings).toHaveLength(1000);
    expect(impactPreview.warnings.at(-1)).toBe("另有 201 条提示未列出。");
  });
});

describe("a warning", () => {
  it("is cut to what a preview can hold", () => {
    // The ellipsis counts towards the limit: 1999 characters and the mark make 2000.
    expect(previewWarnings(["长".repeat(2001)])).toEqual([`${"长".repeat(1999)}…`]);
  });

  it("names a dozen of the commits that fall, and fits whole however long their ids are", () => {
    expect(droppedCommitsWarning(["commit_1", "commit_2"])).toBe(
      "连续性提交 commit_1、commit_2 将整批失效并删除账本记录。",
    );
    // Twelve ids of 160 characters take 1920, and the eleven separators between them bring that to
    // 1931. The words around them still fit within 2000, so `previewWarnings` has nothing to cut
    // and the end of the sentence survives.
    const ids = Array.from({ length: 3000 }, (_, i) => `commit_${i}`.padEnd(160, "a"));
    expect(previewWarnings([droppedCommitsWarning(ids)])).toEqual([
      `连续性提交 ${ids.slice(0, 12).join("、")}… 将整批失效并删除账本记录。`,
    ]);
  });
});

describe("a batch that contradicts itself", () => {
  // Planned while the tests are being collected, so a failure here stops the file before a single
  // case runs.
  const planned = planLongWorkspaceOperationBatchV1(RENAMING);
  const edit = { kind: "edit", target: CARD, changedFields: ["title"] } as const;
  const [commit] = COMMITTING.operations;
  // Narrows the operation to a commit, so that the cases below can spread its `ledgerRecord` with
  // full types.
  if (commit?.kind !== "continuity-commit") throw new Error("The change is a commit.");

  // Each row completes the test's name, gives the spoiled change and names the issue it must
  // cause. The issue starts with its path, which shows which part of the batch gets the blame.
  it.each<[string, LongChangeRequest, string]>([
    [
      "creates what was there",
      { ...RENAMING, operations: [{ kind: "create", target: CARD, parentId: null }] },
      "operations.0: Operation does not match index change.",
    ],
    [
      "deletes what stays",
      { ...RENAMING, operations: [{ kind: "delete", target: CARD, cascadeTargets: [CARD] }] },
      "operations.0: Operation does not match index change.",
    ],
    [
      "edits one document twice",
      { ...RENAMING, operations: [edit, edit] },
      "operations: Each primary target may change once.",
    ],
    [
      "writes a document that the novel has no place for",
      { ...RENAMING, documentWrites: [writeOf({ ...CARD, document: "world_reveals" })] },
      "documentWrites.0: Written target is absent from result index.",
    ],
    [
      "changes nothing",
      { ...RENAMING, resultIndex: NOVEL },
      "resultIndex.updatedAt: Result revision must advance.",
    ],
    [
      "belongs to another novel",
      { ...RENAMING, projectId: "longbook_other" },
      "projectId: Batch/book mismatch.",
    ],
    [
      "commits what the ledger knows",
      { ...COMMITTING, baseIndex: COMMITTING.resultIndex, resultIndex: RENAMING.resultIndex },
      "operations.0: Continuity identity or ledger transition mismatch.",
    ],
    [
      "commits at another time than its record",
      {
        ...COMMITTING,
        operations: [
          { ...commit, ledgerRecord: { ...commit.ledgerRecord, committedAt: NOVEL.updatedAt } },
        ],
      },
      "resultIndex.ledger: Result ledger does not match the continuity record.",
    ],
    [
      "commits and writes another text",
      {
        ...COMMITTING,
        documentWrites: COMMITTING.documentWrites.map((write) => ({ ...write, finalContent: "" })),
      },
      "documentWrites: Continuity writes must match checkpoint outputs or an explicit accompanying operation.",
    ],
    [
      "commits and writes something besides",
      { ...COMMITTING, documentWrites: [...COMMITTING.documentWrites, writeOf(CARD)] },
      "documentWrites: Continuity writes must match checkpoint outputs or an explicit accompanying operation.",
    ],
  ])("is refused when it %s", (_, change, issue) => {
    // `toThrow` with a string looks for a part of the message, so a change may cause further
    // issues without failing its row.
    expect(() => planLongWorkspaceOperationBatchV1(change)).toThrow(issue);
  });

  // This goes through the schema rather than the planner, because a target of a short work does
  // not fit the type of a change request.
  it("is refused when it reaches into another kind of work", () => {
    const stage = { workspaceType: "short", kind: "plot_stage", id: "stage_1" };
    const batch = { ...planned, operations: [{ ...edit, target: stage }] };
    const result = safeParse(longWorkspaceOperationBatchSchema, batch);
    expect(result.success ? undefined : result.error.issues[0]).toEqual({
      code: "custom",
      path: ["operations", 0, "target"],
      message: "Expected a long-form target.",
    });
  });

  // The counterpart of the refused extra write above: the edit of the card puts its lane among
  // those that may be written. The three writes are the two of the checkpoint and the card.
  it("may commit and write what another operation accounts for", () => {
    const change: LongChangeRequest = {
      ...COMMITTING,
      operations: [...COMMITTING.operations, edit],
      documentWrites: [...COMMITTING.documentWrites, writeOf(CARD)],
    };
    expect(planLongWorkspaceOperationBatchV1(change).documentWrites).toHaveLength(3);
  });

  type Preview = Partial<Immutable<LongWorkspaceOperationBatch["impactPreview"]>>;
  // The rows replace fields of a valid preview and list the complete issues expected. In the
  // first, the count drops with the emptied lists, so that only the omission is reported. Two rows
  // expect none: a repeated lane is harmless, and approval may be asked for even when nothing is
  // destroyed.
  it.each<[Preview, string[]]>([
    [
      { affectedTargets: [], affectedTargetLanes: [], updatedCount: 0 },
      ["impactPreview: Impact preview omits an operation target."],
    ],
    [
      { affectedTargetLanes: ["long:chapter:chapter_5:card", "long:arc:arc_1"] },
      ["impactPreview.affectedTargetLanes: Impact lanes mismatch."],
    ],
    [{ affectedTargetLanes: Array(2).fill("long:chapter:chapter_5:card") }, []],
    [{ createdCount: 1 }, ["impactPreview: Impact counts mismatch."]],
    [{ destructive: true }, ["impactPreview: Destructive impact policy mismatch."]],
    [{ requiresManualApproval: true }, []],
  ])("shows the author the truth: %o", (preview, issues) => {
    const impactPreview = { ...planned.impactPreview, ...preview };
    const result = safeParse(longWorkspaceOperationBatchSchema, { ...planned, impactPreview });
    const found = result.success ? [] : result.error.issues;
    // Compares the whole list, so an additional issue fails the row as well.
    expect(found.map(({ path, message }) => `${path.join(".")}: ${message}`)).toEqual(issues);
  });
});
