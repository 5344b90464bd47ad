/*
 * Takes proposals for a short story through staging, approval and rejection on an in-memory
 * platform, and checks what the run reads and what ends up in the manifest. Each test builds its
 * own device and story, so nothing carries over between them. The small helpers build targets and
 * intents; the order in which a test stages and approves them is what it is about, as later
 * proposals build on earlier ones that may still be pending.
 */
import { describe, expect, test } from "vitest";
import type { AgentEditChange } from "@/domain/agent/tools/intents";
import type { ToolIntentOf } from "@/domain/agent/workspace-port";
import { inOrder } from "@/domain/core/lists/in-order";
import type { BookTarget } from "@/domain/proposals/book-batch";
import { memoryPlatform } from "@/platform/memory/platform";
import { newStory } from "../../../../tests/support/storage/books";
import { agentRunOn, deleting } from "../../../../tests/support/storage/staging";
import { appStorageOn } from "../../../../tests/support/storage/workspace";

const STORY = "book_rain";
const workspaceType = "short";

async function storyRun(format: "text" | "list" = "list") {
  const device = memoryPlatform();
  await device.claimWorkspace();
  const storage = appStorageOn(device);
  await storage.workspace.bootstrap();
  await storage.workspace.createProject(newStory());
  // A function rather than a value: each call loads the manifest again, so a test sees the
  // structure as its approvals left it.
  const manifest = () => storage.books.loadManifest(workspaceType, STORY);
  const { revision } = await manifest();
  // The change carries the revision of the manifest loaded just before, so the story has to be
  // created first.
  await storage.books.mutateCharacterStructure(workspaceType, STORY, revision, {
    type: "set-format",
    format,
  });
  return { ...(await agentRunOn(storage, workspaceType, STORY)), manifest };
}

const character = (id: string) => ({ workspaceType, kind: "character", id }) as const;
const stage = (id: string) => ({ workspaceType, kind: "plot_stage", id }) as const;
const section = (id: string) =>
  ({ workspaceType, kind: "draft_section", id, document: "body" }) as const;

/**
 * The id doubles as the title, which is why the draft test expects "section_new" twice in one
 * heading.
 */
function creating({ kind, id }: BookTarget, afterId: string | null = null): ToolIntentOf<"create"> {
  const fields = {
    tool: "create",
    workspaceType,
    provisionalId: id,
    parentId: null,
    title: id,
    summary: "新建",
    afterId,
    initialContent: "初稿",
  } as const;
  if (kind === "character") return { ...fields, entity: kind, characterTypeId: null };
  if (kind === "plot_stage") return { ...fields, entity: kind, description: "说明" };
  return { ...fields, entity: "draft_section", wordCountRequirement: "" };
}

function editing(
  target: BookTarget,
  values: Omit<Extract<AgentEditChange, { mode: "metadata" }>, "mode">,
): ToolIntentOf<"edit"> {
  return { tool: "edit", target, summary: "修改", change: { mode: "metadata", ...values } };
}

// The text that a read gives after deletion: an error message for a character or section, but an
// empty text for a plot stage, which is emptied and not removed.
describe.each([
  { target: character("character_new"), afterDelete: "人物条目不存在。" },
  { target: section("section_new"), afterDelete: "正文小节不存在。" },
  { target: stage("stage_new"), afterDelete: "" },
])("a $target.kind", ({ target, afterDelete }) => {
  test("is created, written and renamed in one run, and then deleted", async () => {
    const run = await storyRun();
    // All three are staged before any is approved, so the second and third work on an entry that
    // exists only as a proposal.
    const chain = [
      await run.stage(creating(target)),
      await run.rewrite(target, "二稿", "初稿"),
      await run.stage(editing(target, { title: "定名" })),
    ];
    for (const proposal of chain) await run.approve(proposal);
    expect(await run.reader.read(STORY, target)).toMatchObject({ title: "定名", content: "二稿" });

    // Automatic approval doesn't extend to deletions: the preview still asks for a manual one.
    const deletion = await run.stage(deleting(target), { approvalMode: "auto" });
    expect(deletion.impactPreview.requiresManualApproval).toBe(true);
    await run.approve(deletion);
    // The catch turns a failed read into its message, so one assertion fits both the error and the
    // empty text.
    expect(await run.text(target).catch(({ message }) => message)).toBe(afterDelete);
  });

  test("keeps its first text when the second is rejected", async () => {
    const run = await storyRun();
    const create = await run.stage(creating(target));
    const write = await run.rewrite(target, "二稿", "初稿");
    // Staged on top of the second text, yet approved after that text is rejected: the rename must
    // not bring it along.
    const rename = await run.stage(editing(target, { title: "定名" }));
    await run.approve(create);
    await run.reject(write);
    await run.approve(rename);
    expect(await run.reader.read(STORY, target)).toMatchObject({ title: "定名", content: "初稿" });
  });

  test("can be deleted by the run that created it only once it is on disk", async () => {
    const run = await storyRun();
    const create = await run.stage(creating(target));
    // The entry is only in a pending proposal here; the same request goes through below, once the
    // create is approved.
    await expect(run.stage(deleting(target))).rejects.toThrow("本轮待创建对象尚未落盘");
    await run.approve(create);
    await run.approve(await run.stage(deleting(target)));
  });
});

test("both ids of the character text are one document, also for a clear", async () => {
  const run = await storyRun("text");
  const overview = { workspaceType, kind: "character_overview", id: "character_overview" } as const;
  const design = { ...overview, id: "character_design" } as const;
  const write = await run.rewrite(overview, "人物");
  // Staged under the other id while the write is still pending, so the text before the clear must
  // be the proposed "人物".
  const clear = await run.stage(deleting(design));
  expect(clear.documentWrites).toMatchObject([{ beforeContent: "人物", finalContent: "" }]);

  await run.approve(write);
  await run.approve(clear);
  expect(await run.text(overview)).toBe("");
});

test("an accepted move of a character survives the next create", async () => {
  const run = await storyRun();
  for (const id of ["character_a", "character_b"]) {
    await run.approve(await run.stage(creating(character(id))));
  }
  // Moving the second up turns a, b into b, a. The next create must add c after them without
  // restoring the old order.
  await run.approve(await run.stage(editing(character("character_b"), { move: "up" })));
  await run.approve(await run.stage(creating(character("character_c"))));

  const { characterStructure } = await run.manifest();
  const items = characterStructure.format === "list" ? inOrder(characterStructure.items) : [];
  // Only the last three are compared, so characters that the story may start with don't matter.
  expect(items.slice(-3).map(({ id }) => id)).toEqual([
    "character_b",
    "character_a",
    "character_c",
  ]);
});

test("after its proposals are applied, a run sees what the author has added since", async () => {
  const run = await storyRun();
  await run.approve(await run.stage(creating(stage("stage_a"))));
  // A second run on the same storage stands for the author's later work: stage_b never appears
  // among the first run's proposals.
  const other = await agentRunOn(run.storage, workspaceType, STORY, "run_2");
  await other.approve(await other.stage(creating(stage("stage_b"))));
  await run.approve(await run.rewrite(stage("stage_b"), "二稿"));
  expect(await run.text(stage("stage_b"))).toBe("二稿");
});

test("the whole draft is read in the author's order, and headings alone count as empty", async () => {
  const run = await storyRun();
  const [first, second] = inOrder((await run.manifest()).draft.sections);
  // Placed after the first section, the new one must come second, between the two that were there.
  await run.approve(await run.stage(creating(section("section_new"), first?.id)));
  const draft = { workspaceType, kind: "draft", id: "draft" } as const;

  const { content, documents, readOnly } = await run.reader.read(STORY, draft);
  expect(documents?.map(({ target }) => target.id)).toEqual([first?.id, "section_new", second?.id]);
  expect(readOnly).toBe(true);
  // Three sections but two characters: only "初稿" counts, and the headings of the two empty
  // sections add nothing.
  expect(content).toContain("sections: 3\n\ntotal_characters: 2\n\n合计字数：2 字\n\n【1. ");
  expect(content).toContain(
    "【2. section_new｜id=section_new｜document=body】\n当前字数：2 字\n正文状态：已有内容\n\n初稿",
  );
  // The same sections are read through another document, where the heading remains but the text
  // counts as empty.
  const states = await run.reader.read(STORY, { ...draft, document: "character_state" });
  expect(states.content).toContain(
    `【1. ${first?.title}｜id=${first?.id}｜document=character_state】\n当前字数：0 字\n正文状态：为空`,
  );
});
