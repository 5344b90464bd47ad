/*
 * Runs planBookProposal on a small fixture book and checks the manifest, the impact and the
 * refusals that come back. The helpers build targets and intents, while plan supplies a fixed
 * clock, counted ids and an empty list of document writes. A test that needs a later state feeds
 * the resultManifest of one plan into the next, because the outcome of a plan lives in the batch
 * it returns.
 */
import { expect, test } from "vitest";
import type { ToolIntentOf } from "@/domain/agent/workspace-port";
import type { BookTarget } from "@/domain/proposals/book-batch";
import { mergeBookOperationBatches } from "@/domain/standalone/merge-batches";
import { deleting } from "../../../../../tests/support/storage/staging";
import { smallBook } from "../../../../../tests/support/works/small-book";
import { type BookIntent, planBookProposal } from "./plan";

const NOW = "2026-02-01T00:00:00.000Z";
const workspaceType = "short";
/**
 * Shared by the tests and not reset between them, so a generated id depends on how many were drawn
 * before. The expectations therefore name no generated id.
 */
let ids = 0;

const plan = (intent: BookIntent, manifest = smallBook()) =>
  planBookProposal(manifest, intent, [], {
    createId: (kind) => `${kind}_${++ids}`,
    now: () => NOW,
  });
const stage = (id: string) => ({ workspaceType, kind: "plot_stage", id }) as const;
const section = (id: string) =>
  ({ workspaceType, kind: "draft_section", id, document: "body" }) as const;
/**
 * The values are typed as a bare object so that a row below can carry fields that the planner has
 * to refuse, such as order on a section.
 */
const editing = (target: BookTarget, values: object): BookIntent => ({
  tool: "edit",
  target,
  summary: "修改",
  change: { mode: "metadata", ...values },
});
const newStage = (provisionalId: string, afterId: string | null): ToolIntentOf<"create"> => ({
  tool: "create",
  workspaceType,
  entity: "plot_stage",
  provisionalId,
  parentId: null,
  title: "转折",
  summary: "新建",
  description: "说明",
  afterId,
});

test("a create goes behind its predecessor in the author's order, not in the stored sequence", () => {
  const { plotStages } = plan(newStage("stage_new", "stage_plot")).resultManifest;
  expect(plotStages.map(({ id, order }) => `${order} ${id}`)).toEqual([
    "1 stage_plot",
    "2 stage_new",
    "3 stage_intro",
    "4 stage_outline",
  ]);
});

test("deleting a section takes both its documents, and never the last section", () => {
  const { impactPreview, resultManifest } = plan(deleting(section("section_1")));
  expect(impactPreview.affectedTargets.map(({ title }) => title)).toEqual([
    "第 1 节",
    "第 1 节 · 人物状态",
  ]);
  // Starts from the manifest that has already lost section_1, so section_2 is the one section left
  // and its deletion must fail.
  expect(() => plan(deleting(section("section_2")), resultManifest)).toThrow("至少需要保留一个");
});

// toThrow matches a string as a substring, so a row may quote just the telling part of a message.
test.each([
  [newStage("stage_plot", null), "创建 ID 与现有结构冲突。"],
  [newStage("stage_new", "stage_gone"), "创建位置 after_id 不存在。"],
  [deleting({ workspaceType, kind: "draft", id: "draft" }), "聚合正文根目标只读"],
  [deleting(section("section_9")), "短篇或剧本目标不存在。"],
  [deleting(stage("stage_plot")), "必须携带当前正文 revision"],
  [editing(stage("stage_plot"), { title: "新" }), "剧情结构说明不能为空。"],
  [editing(stage("stage_plot"), { title: "大纲", description: "说明" }), "已存在同名剧情结构。"],
  [editing(section("section_1"), { title: "第 2 节" }), "正文目录已存在同名小节。"],
  [editing(section("section_1"), { move: "down" }), "只支持 title"],
  [editing(section("section_1"), { order: 2 }), "summary/order/status"],
])("refuses %j", (intent, message) => {
  expect(() => plan(intent)).toThrow(message);
});

test("a create and a rename merge into one create under the new title", () => {
  const create = plan(newStage("stage_new", null));
  // Planned on the result of the create: the fixture has no stage_new, and a rename planned there
  // would be refused as a missing target.
  const rename = plan(editing(stage("stage_new"), { title: "定名" }), create.resultManifest);
  const fields = { id: "batch_merged", summary: "合并", warnings: [], createdAt: NOW };
  expect(mergeBookOperationBatches(create, rename, fields)).toMatchObject({
    baseManifest: smallBook(),
    resultManifest: rename.resultManifest,
    operations: [{ kind: "create", title: "定名" }],
    impactPreview: { createdCount: 1, updatedCount: 0 },
  });
  // In reverse order the first batch ends at a manifest that the second one did not start from.
  expect(() => mergeBookOperationBatches(rename, create, fields)).toThrow("结构基线不连续");
});
