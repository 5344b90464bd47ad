/*
 * Checks the stored form of a proposal against a generated novel of 400 chapters: its size, how it
 * is read back, which mismatches it refuses and how its two sides are viewed. The planned batch
 * and its reduced form are built once and shared by the tests.
 */
import { expect, it } from "vitest";
import { parse, safeParse } from "@/domain/core/schema";
import { parseLongWorkspaceIndex } from "@/domain/novels/rules/index-validation";
import { generatedNovel } from "../../../../tests/support/works/novel";
import { committing, renaming } from "../../../../tests/support/works/novel-changes";
import { planLongWorkspaceOperationBatchV1 } from "./batch-planning";
import {
  durableLongOperationBatch,
  longProposalIndexViews,
  storedLongOperationBatchSchema,
} from "./durable-batch";

/**
 * The first 200 chapters are recorded, so chapters 201 and 202 are the next that a commit can
 * take.
 */
const NOVEL = parseLongWorkspaceIndex(generatedNovel({ chapters: 400, volumes: 4, recorded: 200 }));
const PLANNED = planLongWorkspaceOperationBatchV1(renaming(NOVEL, "chapter_300"));
const DURABLE = durableLongOperationBatch(PLANNED);

it.each([
  ["a new title", PLANNED],
  [
    "a commit",
    planLongWorkspaceOperationBatchV1(committing(NOVEL, ["chapter_201", "chapter_202"])),
  ],
])("keeps a proposal small in a long novel: %s", (_, batch) => {
  // Two whole indexes of this novel would grow with its chapters; the fixed limit catches a
  // fragment that starts to do the same.
  expect(JSON.stringify(durableLongOperationBatch(batch)).length).toBeLessThan(20_000);
});

it("reads the oldest proposals, which hold both indexes whole", () => {
  // The trip through JSON gives the plain data that a store would return.
  const stored = JSON.parse(JSON.stringify(PLANNED));
  expect(parse(storedLongOperationBatchSchema, stored)).toEqual(DURABLE);
  // The current form must come back unchanged, so reading a proposal repeatedly does not alter it.
  expect(parse(storedLongOperationBatchSchema, JSON.parse(JSON.stringify(DURABLE)))).toEqual(
    DURABLE,
  );
});

// Each row breaks one rule. The second replaces the result revision and its fragment together, so
// they still match each other and only the missing advance is reported.
it.each([
  [
    { resultIndexRevision: "2026-03-03T08:00:00.000Z" },
    "baseIndexRevision: Fragment revision mismatch.",
  ],
  [
    {
      resultIndexRevision: DURABLE.baseIndexRevision,
      resultIndexFragment: DURABLE.baseIndexFragment,
    },
    "resultIndexRevision: Result revision must advance.",
  ],
  [{ projectId: "longbook_other" }, "projectId: Batch/book mismatch."],
])("refuses fragments that do not belong together", (changes, message) => {
  const result = safeParse(storedLongOperationBatchSchema, { ...DURABLE, ...changes });
  expect(result).toMatchObject({ success: false, error: { message } });
});

it("shows both sides of a proposal like whole indexes, and makes them once", () => {
  const views = longProposalIndexViews(DURABLE);
  // Position 0 is chapter 300 because the view holds just the cards that the fragment carries.
  expect(views.base.plot.chapterCards[0]?.title).toBe("第 300 章");
  expect(views.result.plot.chapterCards[0]?.title).toBe("灯灭");
  // `toBe` compares identity, so an equal but newly built object would fail.
  expect(longProposalIndexViews(DURABLE)).toBe(views);
});
