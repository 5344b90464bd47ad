/*
 * Runs tool intents through the full schema: valid ones have to come back unchanged, broken ones
 * have to fail with a message that starts as given. A last test asks which kind of work an intent
 * fits. Small builders vary one part of an edit, a material query or a replacement list, and the
 * commit fixtures come in a full and a requested form.
 */
import { expect, test } from "vitest";
import { parse } from "@/domain/core/schema";
import { toolIntentBelongsToWorkspace, writingAgentToolIntentSchema } from "./intents";

const draft = { workspaceType: "short", kind: "draft", id: "draft" };
const section = {
  workspaceType: "short",
  kind: "draft_section",
  id: "section_1",
  document: "body",
};
const edit = (change: object) => ({ tool: "edit", target: section, summary: "改写", change });
const query = (mode: string, text: string | null, runtimeId: string | null = null) => ({
  tool: "query_linked_material_entries",
  mode,
  query: text,
  runtimeId,
});
/**
 * The checkpoint chapter is the last one in `commit.chapterIds`, as the schema demands. The row
 * that cuts the list to `chapter_1` breaks exactly this link.
 */
const checkpointOutputs = {
  checkpointChapterId: "chapter_2",
  characterStateContent: "林舟负伤",
  handoffContent: "雪停了",
  characterContinuity: [],
};
const commit = {
  tool: "propose_continuity_commit",
  chapterIds: ["chapter_1", "chapter_2"],
  verifiedForeshadowBeatIds: [],
  summary: "提交两章",
  checkpointOutputs,
};
/**
 * Given twice in one row below, to break the rule of one output per character.
 */
const hero = { characterId: "character_1", currentStateContent: "负伤", historyContent: "出城" };
/**
 * Lacks the checkpoint outputs and the beat ids, so it can only match the requested form of a
 * commit.
 */
const requestedCommit = {
  tool: "propose_continuity_commit",
  chapterIds: ["chapter_1"],
  summary: "提交第一章",
  foreshadowingDecisions: [],
};
const volume = {
  tool: "create",
  workspaceType: "long",
  provisionalId: "volume_1",
  parentId: null,
  title: "第一卷",
  summary: "新增",
  entity: "volume",
};
/**
 * The replacement text is empty, which takes the passage out.
 */
const replace = (...originals: string[]) => ({
  mode: "replace",
  replacements: originals.map((originalText) => ({ originalText, replacementText: "" })),
});

// The two material reads show that a title or an id is enough by itself, and the two commits that
// one tool name covers two shapes.
test.each([
  ["reading all sections", { tool: "read", target: draft, includeAllSections: true }],
  ["listing a stage", { tool: "list", stage: "character_design", scopeId: "all" }],
  ["creating", volume],
  ["emptying a text", edit({ mode: "rewrite", content: "" })],
  ["taking a passage out", edit(replace("雪"))],
  ["moving", edit({ mode: "metadata", move: "down" })],
  ["reading material by its title", query("read", "雪夜")],
  ["reading material by its id", query("read", null, "material:lib:entry")],
  ["a commit as the tool asks for it", requestedCommit],
  ["a commit ready to be planned", commit],
])("%s", (_, intent) => {
  expect(parse(writingAgentToolIntentSchema, intent)).toEqual(intent);
});

// A row that ends after the path, such as `stage: `, pins down the field and leaves the wording of
// the message open. The 101 replacements are one above the limit of 100.
test.each<[string, object]>([
  [
    "includeAllSections: Only the draft root supports all sections.",
    { tool: "read", target: section, includeAllSections: true },
  ],
  ["stage: ", { tool: "list", stage: "character", scopeId: "all" }],
  ["parentId: Parent/relation mismatch.", { ...volume, parentId: "volume_2" }],
  ["change.replacements: Duplicate original text.", edit(replace("雪", "雪"))],
  ["change.replacements: ", edit(replace(...Array.from({ length: 101 }, (_, i) => `${i}`)))],
  ["change.replacements.0.originalText: ", edit(replace(""))],
  ["change: No metadata change was provided.", edit({ mode: "metadata" })],
  ["List mode takes no query.", query("list", "雪")],
  ["Search mode needs query only.", query("search", "雪", "material:lib:entry")],
  ["Read mode needs a reference.", query("read", null)],
  [
    "checkpointOutputs: Checkpoint outputs must belong to the final batch chapter.",
    { ...commit, chapterIds: ["chapter_1"] },
  ],
  ["chapterIds: Duplicate chapter id.", { ...commit, chapterIds: ["chapter_2", "chapter_2"] }],
  [
    "checkpointOutputs.handoffContent: ",
    { ...commit, checkpointOutputs: { ...checkpointOutputs, handoffContent: " \n" } },
  ],
  [
    "verifiedForeshadowBeatIds: Duplicate beat id.",
    { ...commit, verifiedForeshadowBeatIds: ["beat_1", "beat_1"] },
  ],
  [
    "checkpointOutputs.characterContinuity: Duplicate character continuity output.",
    { ...commit, checkpointOutputs: { ...checkpointOutputs, characterContinuity: [hero, hero] } },
  ],
  ["summary: ", { ...requestedCommit, summary: "" }],
])("refuses: %s", (issue, intent) => {
  // The issue serves as a pattern: its dots match any character, and whatever follows the matched
  // start is ignored, so further issues do not fail a row.
  expect(() => parse(writingAgentToolIntentSchema, intent)).toThrow(new RegExp(`^${issue}`));
});

test("an intent belongs to the kind of work that it names, if it names one", () => {
  const belongs = (intent: object, workspaceType: "short" | "long") =>
    toolIntentBelongsToWorkspace(parse(writingAgentToolIntentSchema, intent), workspaceType);
  // The section's `short` target decides for the delete; `load_skill` names no kind of work and so
  // is not tied to one.
  expect(belongs({ tool: "delete", target: section, summary: "删" }, "short")).toBe(true);
  expect(belongs({ tool: "delete", target: section, summary: "删" }, "long")).toBe(false);
  expect(belongs(volume, "short")).toBe(false);
  expect(belongs({ tool: "load_skill", reference: "对白" }, "short")).toBe(true);
});
