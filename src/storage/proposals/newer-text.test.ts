/*
 * Checks what happens to a proposal when the work's text, names or structure have changed since it
 * was staged. Runs stage edits, creations and deletions, the author's changes come in between as
 * direct saves or through another run, and the proposals are then approved, retried, rejected or
 * undone. Where the change touches the same place, approval has to fail and store a conflict that
 * shows today's text; elsewhere both changes must survive. The last tests cover proposals that
 * build on an object still to be created, and one that is staged while another is being accepted.
 */
import { describe, expect, test } from "vitest";
import type { ProposalIntent } from "@/domain/agent/workspace-port";
import { toAppError } from "@/domain/core/app-error";
import type { WorkspaceDocumentSelection } from "@/domain/core/workspace-records";
import {
  chapterTarget,
  characterTarget,
  objectTarget,
} from "@/domain/proposals/planning/long/targets";
import type { AgentProposal } from "@/domain/proposals/proposal";
import { memoryPlatform } from "@/platform/memory/platform";
import { FaultyDevice } from "../../../tests/support/disk/faulty-device";
import { openedDocument } from "../../../tests/support/storage/novels";
import {
  type AgentRun,
  agentRunOn,
  deleting,
  longCreate,
  longMetaEdit,
  novelRun,
} from "../../../tests/support/storage/staging";
import {
  FIRST_SECTION,
  putSmallWorks,
  SMALL_NOVEL_ROOT,
  startProposalStore,
} from "../../../tests/support/storage/stored-proposals";
import { smallBook } from "../../../tests/support/works/small-book";
import { smallNovel } from "../../../tests/support/works/small-novel";

const CONFLICT = "提案基于的作品内容已发生变化，请检查差异后重新确认。";
const CHANGED_SINCE = "目标内容在保存后已变化，无法撤销；已保留当前内容。";
const TYPED = "作者的新稿";

/**
 * Gives a book the same kind of run that `novelRun` gives a novel, so that the tables below can
 * cover both.
 */
async function bookRun() {
  const device = memoryPlatform();
  await putSmallWorks(device);
  return agentRunOn(await startProposalStore(device), "short", "book_small", "run_2");
}

const section = (position: number) => {
  const id = smallBook().draft.sections[position]?.id ?? "";
  return { workspaceType: "short", kind: "draft_section", id, document: "body" } as const;
};
const PLOT_STAGE = {
  workspaceType: "short",
  kind: "plot_stage",
  id: smallBook().plotStages[0]?.id ?? "",
} as const;
const novelDocument = (id: string) => openedDocument(smallNovel(), id);
const save = ({ storage }: AgentRun, document: WorkspaceDocumentSelection, text: string) =>
  storage.documents.save(document, text);
/**
 * Reads through the document store and not through the agent's reader, so it rejects once the
 * document is deleted.
 */
const read = async ({ storage }: AgentRun, document: WorkspaceDocumentSelection) =>
  (await storage.documents.read(document)).content;

/** Returns the proposal as its card now shows it. */
async function expectConflict(run: AgentRun, proposal: AgentProposal): Promise<AgentProposal> {
  // A refusal alone is not enough: the conflict must also be stored, as the returned proposal is
  // the one rebased on the work of today.
  await expect(run.approve(proposal)).rejects.toThrow(CONFLICT);
  const { workspaceType, projectId, id } = proposal;
  const stored = await run.storage.agent.proposals.load(workspaceType, projectId, id);
  expect(stored.status).toBe("conflict");
  return stored;
}

const lastVolume = objectTarget("volume", smallNovel().plot.volumes.at(-1)?.id ?? "");

// In the third row the target is a volume, but the author types in a chapter inside it. Deleting a
// container has to heed the texts that it would take along.
describe.each([
  { what: "a section", start: bookRun, target: section(0), document: FIRST_SECTION },
  {
    what: "a chapter",
    start: novelRun,
    target: chapterTarget("chapter_6", "body"),
    document: novelDocument("file_chapter_6:body"),
  },
  {
    what: "the volume of a chapter",
    start: novelRun,
    target: lastVolume,
    document: novelDocument("file_chapter_7:body"),
  },
])("deleting $what", ({ start, target, document }) => {
  test("that the author has typed in since needs a confirmation, and can be undone", async () => {
    const run = await start();
    const proposal = await run.stage(deleting(target));
    // The save comes after staging, so the deletion was proposed for a text that is no longer
    // there.
    await save(run, document, TYPED);
    await run.storage.documents.refreshTimes();
    const { documentWrites } = await expectConflict(run, proposal);
    // The stored conflict now shows the author's words as what would be lost, and approving it
    // again is a decision about those.
    expect(documentWrites).toMatchObject([{ beforeContent: TYPED, finalContent: "" }]);
    expect(await read(run, document)).toBe(TYPED);

    await run.retry(proposal);
    await expect(read(run, document)).rejects.toThrow();
    // The undo brings back the text as it was at the confirmed deletion, not as it was when the
    // proposal was staged.
    await run.undo(proposal);
    expect(await read(run, document)).toBe(TYPED);
  });

  test("is no conflict for text typed before, whenever the app writes its time", async () => {
    const run = await start();
    // Here the save comes before staging. Only the times are written afterwards, and a new time
    // alone must not count as a change of the text.
    await save(run, document, TYPED);
    const proposal = await run.stage(deleting(target));
    await run.storage.documents.refreshTimes();
    expect((await run.approve(proposal)).status).toBe("applied");
  });
});

test("a delete is based on the text that its run has proposed before", async () => {
  const run = await novelRun();
  const body = chapterTarget("chapter_6", "body");
  // Still undecided when the deletion is staged, so the deletion is based on the proposed text and
  // not on the stored one.
  const edit = await run.rewrite(body, "新文。");
  const deletion = await run.stage(deleting(body));
  // The order matters: once the edit is applied, the work holds exactly the text that the deletion
  // expects, and no confirmation is needed.
  await run.approve(edit);
  expect((await run.approve(deletion)).status).toBe("applied");
});

test("a created chapter that the author has typed in is not undone", async () => {
  const run = await novelRun();
  const meta = { title: "尾声", volume_id: lastVolume.id };
  const proposal = await run.approve(
    await run.stage(longCreate("chapter_card", "chapter_new", meta)),
  );
  // The body is looked up in the run's current index, since `smallNovel()` knows nothing of the
  // new chapter.
  const body = openedDocument(await run.index(), "file_chapter_new:body");
  await save(run, body, TYPED);
  // Undoing a creation means removing the chapter, and the author's words with it. The undo is
  // refused and the text stays.
  await expect(run.undo(proposal)).rejects.toThrow(CHANGED_SINCE);
  expect(await read(run, body)).toBe(TYPED);
});

test.each([
  ["a document", chapterTarget("chapter_6", "body")],
  ["an index record", lastVolume],
  ["a plot point that an older novel has stored without a text", objectTarget("arc", "arc_1")],
])("a rejected text does not reach %s through the next proposal", async (_what, target) => {
  const run = await novelRun();
  const original = await run.text(target);
  const first = await run.rewrite(target, "初稿。");
  // The third argument is the text that the edit starts from. This edit only adds to the first
  // one, but its full text contains the first draft as well.
  const second = await run.rewrite(target, "初稿。二稿。", "初稿。");
  await run.reject(first);
  // With the first edit rejected, writing the second one's full text would bring the refused draft
  // in after all. It becomes a conflict instead, and the work keeps its original text.
  await expectConflict(run, second);
  expect(await run.text(target)).toBe(original);
});

test.each([
  ["a section", bookRun, section(0)],
  ["a chapter", novelRun, chapterTarget("chapter_6", "body")],
  ["a volume", novelRun, lastVolume],
])("each edit of %s stands by itself, and typed words stay", async (_what, start, target) => {
  const run = await start();
  await run.approve(await run.rewrite(target, "一。\n\n二。\n\n三。\n\n四。"));
  const later = await agentRunOn(run.storage, target.workspaceType, run.projectId, "run_3");
  // Each step changes one paragraph of the step before: the first, then the second, then the
  // third. The proposals are staged in a chain, so the later ones contain the earlier changes.
  const steps = [
    "一。\n\n二。\n\n三。\n\n四。",
    "甲。\n\n二。\n\n三。\n\n四。",
    "甲。\n\n乙。\n\n三。\n\n四。",
    "甲。\n\n乙。\n\n丙。\n\n四。",
  ];
  const [first, second, third] = [
    await later.rewrite(target, steps[1] ?? ""),
    await later.rewrite(target, steps[2] ?? "", steps[1]),
    await later.rewrite(target, steps[3] ?? "", steps[2]),
  ];
  // The change from 一 to 甲 is refused, though both later proposals were staged on a text that has
  // it.
  await later.reject(first);
  const other = await agentRunOn(run.storage, target.workspaceType, run.projectId, "run_4");
  // Another run adds words after the last paragraph, starting from the text without any of the
  // three edits.
  await other.approve(await other.rewrite(target, `${steps[0]}作者也写。`));
  // Only 三 becomes 丙. Neither the rejected 甲 nor 乙, which is still waiting, may slip in, and the
  // added words stay.
  await later.approve(third);
  expect(await run.text(target)).toBe("一。\n\n二。\n\n丙。\n\n四。作者也写。");
  await later.approve(second);
  expect(await run.text(target)).toBe("一。\n\n乙。\n\n丙。\n\n四。作者也写。");
  // Undone after the third was applied, so the undo may put back just 二 and has to leave 丙 alone.
  await later.undo(second);
  expect(await run.text(target)).toBe("一。\n\n二。\n\n丙。\n\n四。作者也写。");
});

test.each([
  ["a section", bookRun, section(0)],
  ["a chapter", novelRun, chapterTarget("chapter_6", "body")],
  ["a volume", novelRun, lastVolume],
])("a new passage of %s and its correction are accepted in order", async (_what, start, target) => {
  const run = await start();
  const original = "风停了。\n\n钟敲了三下。";
  // The first proposal adds this paragraph, and the second corrects words inside it. Unlike
  // separate edits, the second has no place in the work until the first is accepted.
  const passage = `${original}\n\n林晚走上楼梯。灯灭了。`;
  const corrected = `${original}\n\n林晚慢慢走上楼梯。灯灭了。`;
  await run.approve(await run.rewrite(target, original));
  const later = await agentRunOn(run.storage, target.workspaceType, run.projectId, "run_3");
  const stage = async () => [
    await later.rewrite(target, passage, original),
    await later.rewrite(target, corrected, passage),
  ];
  // The defaults are evaluated only when an entry is missing, and then fail the test at once; they
  // also rid the types of undefined.
  const [first = expect.unreachable(), second = expect.unreachable()] = await stage();
  // The message quotes the summary of the proposal that has to be decided first.
  await expect(later.approve(second)).rejects.toThrow("「改写」。请先接受或拒绝那一项。");
  await later.approve(first);
  await later.approve(second);
  expect(await run.text(target)).toBe(corrected);
  // Undone in reverse order, as the correction lies within the passage that the first undo would
  // otherwise remove.
  await later.undo(second);
  await later.undo(first);

  const [rejected = expect.unreachable(), left = expect.unreachable()] = await stage();
  // The passage will never be written, so the correction has nothing left to change. The refusal
  // says so, and confirming it leaves the text as it was.
  await later.reject(rejected);
  await expect(later.approve(left)).rejects.toThrow("它要改的文字已经不在了");
  await later.retry(left);
  expect(await run.text(target)).toBe(original);
});

test.each([
  ["a section", bookRun, section(0)],
  ["a chapter", novelRun, chapterTarget("chapter_6", "body")],
  ["a volume", novelRun, lastVolume],
])("so they are in %s where the author has typed beside both", async (_what, start, target) => {
  const run = await start();
  const original = "风停了。钟敲了三下。";
  // Replaces the first sentence, and the second proposal then changes words within the
  // replacement.
  const passage = "林晚走上楼梯。钟敲了三下。";
  await run.approve(await run.rewrite(target, original));
  const later = await agentRunOn(run.storage, target.workspaceType, run.projectId, "run_3");
  const first = await later.rewrite(target, passage, original);
  const second = await later.rewrite(target, "林晚慢慢走上楼梯。钟敲了三下。", passage);
  const author = await agentRunOn(run.storage, target.workspaceType, run.projectId, "run_4");
  // The author puts 谁？ right after the sentence that the first proposal replaces. A change that
  // close needs a confirmation.
  await author.approve(await author.rewrite(target, "风停了。谁？钟敲了三下。"));

  await expect(later.approve(second)).rejects.toThrow("「改写」。请先接受或拒绝那一项。");
  // The first must be applied before the second, which edits its words. Each becomes a conflict
  // once and goes through when retried.
  for (const proposal of [first, second]) {
    await expectConflict(later, proposal);
    await later.retry(proposal);
  }
  // Both edits are in and 谁？ has stayed between them, which replacing the whole text would have
  // lost.
  expect(await run.text(target)).toBe("林晚慢慢走上楼梯。谁？钟敲了三下。");
});

test("a plot stage's description that the author has rewritten needs a confirmation", async () => {
  const run = await bookRun();
  const { id = "", title = "" } = smallBook().plotStages[0] ?? {};
  // Loads the manifest on each call, so that the revision and description are those of that
  // moment.
  const manifest = () => run.storage.books.loadManifest("short", "book_small");
  const description = async () =>
    (await manifest()).plotStages.find((stage) => stage.id === id)?.description;
  const proposal = await run.stage({
    tool: "edit",
    target: { workspaceType: "short", kind: "plot_stage", id },
    summary: "改说明",
    change: { mode: "metadata", description: "新说明" },
  });
  const update = { type: "update", stageId: id, title, description: TYPED } as const;
  const { revision } = await manifest();
  // Changes the description past the proposals, as the author's own editing does, on the revision
  // that was just read.
  await run.storage.changes.mutateBookPlotStructure("book_small", "short", revision, update);
  await expectConflict(run, proposal);
  await run.retry(proposal);
  // The confirmed proposal does not replace the author's description: the new text comes first and
  // the author's follows after a blank line. The undo then removes only the proposed part.
  expect(await description()).toBe(`新说明\n\n${TYPED}`);
  await run.undo(proposal);
  expect(await description()).toBe(TYPED);
});

/**
 * The field that holds the name depends on the kind of object, so each row brings the one to build
 * its metadata with.
 */
const titled = (title: string) => ({ title });
const named = (name: string) => ({ name });
const located = (location: string) => ({ location });

test.each([
  ["a section", bookRun, section(0), titled],
  ["a plot stage", bookRun, PLOT_STAGE, titled],
  ["a chapter", novelRun, chapterTarget("chapter_6", "body"), titled],
  ["a world entry", novelRun, objectTarget("worldbuilding_item", "worlditem_1"), titled],
  ["a volume", novelRun, lastVolume, titled],
  ["a character", novelRun, characterTarget("character_1", "core_profile"), named],
  ["an event's place", novelRun, objectTarget("event", "event_5"), located],
])(
  "the name of %s that the author has changed too needs a confirmation",
  async (_what, start, target, meta) => {
    const run = await start();
    // Novels and books take different shapes of metadata edit. For a plot stage the change also
    // carries a description.
    const naming = (name: string): ProposalIntent =>
      target.workspaceType === "long"
        ? longMetaEdit(target, meta(name))
        : {
            tool: "edit",
            target,
            summary: "改名",
            change: {
              mode: "metadata",
              title: name,
              ...(target.kind === "plot_stage" && { description: "说明" }),
            },
          };
    // An event's place is not its title, so the title and the metadata lines are joined and
    // searched together.
    const shown = async () => {
      const { title, metadataLines = [] } = await run.reader.read(run.projectId, target);
      return [title, ...metadataLines].join();
    };
    const author = await agentRunOn(run.storage, target.workspaceType, run.projectId, "run_3");
    // Both later names start from 初名. The run proposes 新名, but the author's name is applied first,
    // so the same field was changed on both sides.
    await author.approve(await author.stage(naming("初名")));
    const proposal = await run.stage(naming("新名"));
    await author.approve(await author.stage(naming("作者取的名")));

    await expectConflict(run, proposal);
    expect(await shown()).toContain("作者取的名");
    await run.retry(proposal);
    expect(await shown()).toContain("新名");
    // The undo returns to the name that the confirmation replaced, not to 初名, on which the
    // proposal was staged.
    await run.undo(proposal);
    expect(await shown()).toContain("作者取的名");
  },
);

test("in a book, later changes of anything else block no undo", async () => {
  const run = await bookRun();
  const [first, second] = [section(0), section(1)];
  const [original, untouched] = [await run.text(first), await run.text(second)];
  const earliest = await run.approve(await run.rewrite(first, "初稿。"));
  // Approved and undone at once, so the section reads 初稿。 again. Although there were writes in
  // between, the earliest edit can still be undone.
  await run.undo(await run.approve(await run.rewrite(first, "二稿。")));
  const other = await run.approve(await run.rewrite(second, "另一节。"));
  // The second section has changed meanwhile, and its new text has to survive the undo of the
  // first.
  await run.undo(earliest);
  expect([await run.text(first), await run.text(second)]).toEqual([original, "另一节。"]);

  // The title is changed after the edit. Undoing the edit must restore the section without
  // bringing the old title back.
  await run.storage.changes.renameProject("book_small", "short", "新书名");
  await run.undo(other);
  expect(await run.text(second)).toBe(untouched);
  expect((await run.storage.books.loadManifest("short", "book_small")).title).toBe("新书名");
});

test("an undo brings back a ledger record that was damaged", async () => {
  const run = await novelRun();
  const { backend } = run.storage.files;
  // The record of the last ledger commit, which goes when the first chapter is deleted.
  const path = `${SMALL_NOVEL_ROOT}/${smallNovel().ledger.commits.at(-1)?.recordFile.path}`;
  const proposal = await run.stage(deleting(chapterTarget("chapter_1", "body")));
  // The record is cut off after staging and is no longer valid JSON. The deletion has to succeed
  // all the same.
  await backend.write(path, '{"cut');
  await run.approve(proposal);
  expect(await backend.exists(path)).toBe(false);
  await run.undo(proposal);
  // The undo restores the exact text that the deletion found, broken as it was, and neither
  // repairs nor drops it.
  expect(await backend.read(path)).toBe('{"cut');
});

test("the author is told why a proposal for a deleted chapter can't be applied", async () => {
  const run = await novelRun();
  const body = chapterTarget("chapter_6", "body");
  const edit = await run.rewrite(body, "新文。");
  // The deletion belongs to another run, so the edit was staged without knowing of it.
  const later = await agentRunOn(run.storage, "long", "longbook_small", "run_2");
  await later.approve(await later.stage(deleting(body)));
  // `toAppError` turns the rejection into the form whose message is checked: it has to name the
  // deleted target and not speak of changed content.
  expect(await run.approve(edit).catch(toAppError)).toMatchObject({
    message: "提案目标已被删除，请重新选择目标。",
  });
});

test("what builds on a new object waits until that is accepted, and says so", async () => {
  const run = await novelRun();
  const meta = { title: "南海" };
  // Three proposals in a chain: the chapter is to go into the new volume, and the text into the
  // new chapter. All are staged while nothing of it exists in the work.
  const volume = await run.stage(longCreate("volume", "volume_new", meta));
  const chapter = await run.stage(
    longCreate("chapter_card", "chapter_new", { title: "归航", volume_id: "volume_new" }),
  );
  const body = await run.rewrite(chapterTarget("chapter_new", "body"), "正文。", "");
  const statusOf = async ({ id }: AgentProposal) =>
    (await run.storage.agent.proposals.load("long", run.projectId, id)).status;

  // Each refusal names the object directly missing: the text waits for the chapter, the chapter
  // for the volume.
  await expect(run.approve(body)).rejects.toThrow("请先接受新建「归航」的修改。");
  await expect(run.approve(chapter)).rejects.toThrow("请先接受新建「南海」的修改。");
  // Waiting is no conflict. The status stays pending, so the same proposals can be approved below
  // once it is their turn.
  expect([await statusOf(body), await statusOf(chapter)]).toEqual(["pending", "pending"]);
  for (const proposal of [volume, chapter, body]) await run.approve(proposal);
  expect(await run.text(chapterTarget("chapter_new", "body"))).toBe("正文。");
});

test("so does the text of a new section in a book", async () => {
  const run = await bookRun();
  const create = await run.stage({
    tool: "create",
    entity: "draft_section",
    workspaceType: "short",
    provisionalId: "section_new",
    parentId: null,
    title: "尾声",
    summary: "新建",
    afterId: null,
    initialContent: "初稿",
    wordCountRequirement: "",
  });
  // Borrows the shape of an existing section's target and swaps in the provisional id, under which
  // the created section is found later.
  const body = { ...section(0), id: "section_new" };
  const edit = await run.rewrite(body, "二稿", "初稿");
  await expect(run.approve(edit)).rejects.toThrow("请先接受新建「尾声」的修改。");
  await run.approve(create);
  await run.approve(edit);
  expect(await run.text(body)).toBe("二稿");

  // The same target once more, but now the section was created and then deleted. The refusal must
  // speak of the deletion and not ask to accept a creation that was already accepted.
  const later = await run.rewrite(body, "三稿");
  const other = await agentRunOn(run.storage, "short", run.projectId, "run_3");
  await other.approve(await other.stage(deleting(body)));
  await expect(run.approve(later)).rejects.toThrow("提案目标已被删除");
});

test.each([
  { type: "short", id: "book_small", texts: [section(0), section(1)] },
  {
    type: "long",
    id: "longbook_small",
    texts: [chapterTarget("chapter_6", "body"), chapterTarget("chapter_7", "body")],
  },
] as const)(
  "a change of a $type work that is proposed during an acceptance waits for it",
  async ({ type, id, texts: [first, second] }) => {
    const device = new FaultyDevice();
    await putSmallWorks(device.platform);
    const run = await agentRunOn(await startProposalStore(device.platform), type, id, "run_2");
    const edit = await run.rewrite(first, "新文。");
    let next: Promise<AgentProposal> | undefined;
    // Used as a hook, not as a fault: undefined lets each step through. The first step on the
    // intent's path falls in the middle of the acceptance, and `??=` keeps later ones from staging
    // again.
    device.faults = ({ path }) => {
      if (path.includes("transactions/agent-proposal-intent")) next ??= run.stage(deleting(second));
      return undefined;
    };
    expect((await run.approve(edit)).status).toBe("applied");
    // Awaited only after the approval. The new proposal had to wait for the acceptance, and then
    // is stored as pending without having disturbed it.
    expect((await next)?.status).toBe("pending");
  },
);
