/*
 * Stages proposals on a small novel, decides them, and reads the index and texts back to see what
 * reached storage. Each test starts its own run, so none depends on what another has written.
 * Inside a run the order matters: a staging builds on the run's pending proposals, whereas the
 * stored index and files change on approval and undo. The first tests take single records through
 * their life, the middle ones cover chains and stale bases, and the last group covers continuity
 * commits, which also depend on saved chapter bodies.
 */
import { describe, expect, test } from "vitest";
import type { LongCreateInput, LongEditMeta } from "@/domain/agent/tools/long-vocabulary";
import { collectLongWorkspaceFileReferences } from "@/domain/novels/files/references";
import type { LongWorkspaceIndex } from "@/domain/novels/long-index";
import { type LongTarget, targetsIn } from "@/domain/proposals/batches/novel-targets";
import {
  chapterTarget,
  characterTarget,
  continuityTarget,
  objectTarget,
} from "@/domain/proposals/planning/long/targets";
import { equalBusinessValue } from "@/domain/proposals/planning/merge/equality";
import { projectFilePath } from "@/storage/files/layout/project-paths";
import {
  agentRunOn,
  deleting,
  longCreate,
  longMetaEdit,
  novelRun,
  writeAfterRead,
} from "../../../../tests/support/storage/staging";
import { smallNovel, WRITTEN_AT } from "../../../../tests/support/works/small-novel";

type Run = Awaited<ReturnType<typeof novelRun>>;
/**
 * The ledger starts out committed through chapter_4, so this body lies beyond the recorded
 * chapters and can be rewritten.
 */
const BODY = chapterTarget("chapter_6", "body");
/**
 * Index entries hold paths relative to the project, while the storage backend is asked with the
 * path built here.
 */
const pathOf = (file: string) => projectFilePath("long", "longbook_small", file);

/**
 * Returns the referenced paths whose files are really there. Promise.all keeps the order of its
 * input, so a result can be matched to its path by position. The index is a parameter because an
 * older one can be passed to ask about files that the stored index may have stopped naming.
 */
async function filesExisting(run: Run, index: LongWorkspaceIndex) {
  const paths = collectLongWorkspaceFileReferences(index).map(({ path }) => pathOf(path));
  const found = await Promise.all(paths.map((path) => run.storage.files.backend.exists(path)));
  return paths.filter((_, position) => found[position]);
}

/**
 * Each row gives the kind, the target that the create should produce, the metadata to create it
 * with and, where there is some to change, a metadata edit. The two continuity rows have no edit,
 * so they go through the text rewrite alone. The first value of an edit has to be one that a read
 * shows in the title or metadata lines, because the test looks for that one.
 */
const KINDS: [LongCreateInput["kind"], LongTarget, LongCreateInput["meta"], LongEditMeta?][] = [
  [
    "worldbuilding_item",
    objectTarget("worldbuilding_item", "worlditem_new"),
    { category_id: "world_2", title: "西域" },
    { title: "改名" },
  ],
  [
    "character",
    characterTarget("character_new", "core_profile"),
    { name: "新人", type_id: "passerby" },
    { name: "改名", type_id: "protagonist" },
  ],
  ["volume", objectTarget("volume", "volume_new"), { title: "卷三" }, { title: "改名" }],
  [
    "arc",
    objectTarget("arc", "arc_new"),
    { volume_id: "volume_1", title: "夜" },
    { title: "改名" },
  ],
  [
    "story_plot",
    objectTarget("story_plot", "storyplot_new"),
    { arc_id: "arc_1", title: "客栈" },
    { title: "改名" },
  ],
  [
    "chapter_card",
    chapterTarget("chapter_new", "card"),
    { volume_id: "volume_1", title: "新章" },
    { title: "改名", primary_arc_id: "arc_2" },
  ],
  ["story_event", objectTarget("event", "event_new"), { title: "失火" }, { location: "改名" }],
  [
    "event_connection",
    objectTarget("connection", "connection_new"),
    { source_event_id: "event_6", target_event_id: "event_7", type: "causes" },
    { type: "enables" },
  ],
  [
    "narrative_placement",
    objectTarget("placement", "placement_new"),
    { chapter_card_id: "chapter_6", event_id: "event_7", mode: "dream", disclosure: "hint" },
    { mode: "prophecy" },
  ],
  [
    "foreshadowing",
    objectTarget("foreshadow", "foreshadow_new"),
    { title: "刀" },
    { title: "改名" },
  ],
  [
    "foreshadowing_beat",
    objectTarget("beat", "beat_new"),
    { foreshadowing_id: "foreshadow_1", type: "aftermath", chapter_card_id: "chapter_7" },
    { planned_scope: "改名" },
  ],
  [
    "continuity_world_reveals",
    chapterTarget("chapter_6", "world_reveals"),
    { chapter_card_id: "chapter_6" },
  ],
  [
    "continuity_character",
    continuityTarget("character_2", "history", "chapter_6"),
    { chapter_card_id: "chapter_6", character_id: "character_2", document: "history" },
  ],
];

// Walks one new record through create, rewrite, optional metadata edit and deletion, approving
// every step before the next is staged. The index taken at the start is what the deletion has to
// lead back to.
test.each(KINDS)("a %s is created, edited and deleted", async (kind, target, meta, edit) => {
  const run = await novelRun(smallNovel([]));
  const before = await run.index();

  await run.approve(await run.stage(longCreate(kind, target.id, meta, "初稿")));
  const created = await run.index();
  expect(await run.text(target)).toContain("初稿");
  // The helper drops paths without a file, so equal lengths mean that the create left no reference
  // pointing at nothing.
  expect(await filesExisting(run, created)).toHaveLength(
    collectLongWorkspaceFileReferences(created).length,
  );

  await run.approve(await run.rewrite(target, "二稿"));
  if (edit) await run.approve(await run.stage(longMetaEdit(target, edit)));
  const { title, content, metadataLines } = await run.reader.read("longbook_small", target);
  expect(content).toContain("二稿");
  // For the chapter card this looks for 改名 and leaves the second value, arc_2, unchecked.
  expect(`${title} ${metadataLines}`).toContain(edit ? Object.values(edit)[0] : "");

  // Auto approval is requested on purpose: a deletion is destructive and must still ask for a
  // manual decision.
  const deletion = await run.stage(deleting(target), { approvalMode: "auto" });
  expect(deletion.impactPreview).toMatchObject({ destructive: true, requiresManualApproval: true });
  await run.approve(deletion);
  expect(equalBusinessValue(await run.index(), before)).toBe(true);
  // Looks up the paths of the index that still had the record. The new record's files must be
  // gone, and every file that was there before must remain.
  expect(await filesExisting(run, created)).toEqual(await filesExisting(run, before));
});

test.each<LongTarget>([
  { workspaceType: "long", kind: "worldbuilding", id: "world_2", document: "overview" },
  objectTarget("worldbuilding_item", "worlditem_1"),
  characterTarget("character_1", "core_profile"),
  characterTarget("character_2", "core_profile"),
  objectTarget("volume", "volume_1"),
  objectTarget("arc", "arc_1"),
  objectTarget("arc", "arc_3"),
  chapterTarget("chapter_2", "card"),
  objectTarget("event", "event_1"),
  objectTarget("placement", "placement_5"),
  objectTarget("foreshadow", "foreshadow_1"),
  objectTarget("beat", "beat_1"),
])("deleting $id applies exactly what was planned, and can be undone", async (target) => {
  // Deletes a record that the novel already holds, where other records may refer to it, so the
  // whole resulting index is compared and not just the target.
  const run = await novelRun();
  const before = await run.index();
  const proposal = await run.stage(deleting(target));
  // Has to be taken while the deletion is pending, since it is the plan that the applied result is
  // measured against.
  const planned = await run.candidateIndex();

  await run.approve(proposal);
  const after = await run.index();
  // targetsIn turns an index into a test for whether a target exists in it.
  expect(targetsIn(after)(target)).toBe(false);
  expect(equalBusinessValue(after, planned)).toBe(true);

  // Undo must bring back the deleted record together with whatever else the deletion changed in
  // the index.
  await run.undo(proposal);
  expect(equalBusinessValue(await run.index(), before)).toBe(true);
});

describe("a chain of create, write and rename in one run", () => {
  const body = chapterTarget("chapter_new", "body");
  // Stages three dependent proposals without deciding any of them. They are awaited in turn
  // because the write and the rename address a chapter that exists only in the pending create. The
  // write is given its starting text explicitly, as storage has no such chapter to read yet.
  async function stageChain(run: Run) {
    const meta = { volume_id: "volume_2", title: "新章" };
    const create = await run.stage(longCreate("chapter_card", body.id, meta, "章卡"));
    const write = await run.rewrite(body, "第一稿。", "");
    const rename = await run.stage(longMetaEdit(body, { title: "定名" }));
    return { create, write, rename };
  }
  // A chapter's data is split between its card in the plot and its entry in the chapters list, so
  // both are merged by id. On a shared key the chapters entry wins, being spread last. If neither
  // is found the result is an empty object.
  const chapterOf = ({ plot, chapters }: LongWorkspaceIndex) => ({
    ...plot.chapterCards.find(({ id }) => id === body.id),
    ...chapters.find(({ chapterCardId }) => chapterCardId === body.id),
  });

  test("writes nothing until it is approved, one proposal after the other", async () => {
    const run = await novelRun();
    const chain = await stageChain(run);
    // Three stagings have gone by, and the stored index still equals the untouched fixture.
    expect(await run.index()).toEqual(smallNovel());

    // Object.values follows the order in which stageChain lists its keys, so the create is
    // approved before the two that need it.
    for (const proposal of Object.values(chain)) await run.approve(proposal);
    // The title comes from the third proposal and the body status from the second, so approving
    // the rename must not overwrite what the write had changed.
    expect(chapterOf(await run.index())).toMatchObject({
      title: "定名",
      narrativeOrder: 3,
      bodyStatus: "written",
    });
    expect(await run.text(body)).toBe("第一稿。");
  });

  test("keeps the rename when the text is rejected", async () => {
    const run = await novelRun();
    const { create, write, rename } = await stageChain(run);
    await run.approve(create);
    await run.reject(write);
    // The rename was staged after the write but needs only the create, so rejecting the write
    // between them does not block it.
    await run.approve(rename);
    expect(chapterOf(await run.index())).toMatchObject({ title: "定名", bodyStatus: "empty" });
    expect(await run.text(body)).toBe("");
  });

  test("keeps the create until the rest is decided, and no longer", async () => {
    const run = await novelRun();
    const { create, write, rename } = await stageChain(run);
    // The refusal names the chapter 定名, the title from the last proposal, although the create
    // itself calls it 新章.
    const refusal = "另一项修改「定名 · 正文」要用到它。两项都不要时，请先拒绝那一项。";
    await expect(run.reject(create)).rejects.toThrow(refusal);
    await run.reject(write);
    // With the write rejected, the pending rename is enough to hold the create in place.
    await expect(run.reject(create)).rejects.toThrow(refusal);
    await run.approve(create);
    // Approval does not lift the rule: an applied create cannot be undone while the rename is
    // undecided. Once that is rejected, the undo goes through.
    await expect(run.undo(create)).rejects.toThrow(refusal);
    await run.reject(rename);
    await run.undo(create);
    expect(equalBusinessValue(await run.index(), smallNovel())).toBe(true);
  });

  test("ends in conflicts when an earlier version has let the create be rejected", async () => {
    const run = await novelRun();
    const { create, write, rename } = await stageChain(run);
    const decision = { status: "rejected", statusMessage: null, decidedAt: WRITTEN_AT } as const;
    // Sets the status in storage directly, because run.reject refuses this while dependants are
    // pending. It reproduces a create that was rejected with its write and rename left behind.
    await run.storage.agent.proposals.update(create, decision);
    const refusal = "新建「新章」的修改已被拒绝，这项修改没有可写入的对象。请拒绝它；";
    await expect(run.approve(write)).rejects.toThrow(refusal);
    await expect(run.approve(rename)).rejects.toThrow(refusal);
    // Both refused approvals must leave the index exactly as it was.
    expect(await run.index()).toEqual(smallNovel());
  });

  test("goes on from its pending part when a later proposal is applied and undone", async () => {
    const run = await novelRun();
    const { create, rename } = await stageChain(run);
    // Edits another chapter while the chain is pending, and is then applied and undone, so the
    // stored index moves twice beneath the chain.
    const other = await run.stage(longMetaEdit(BODY, { title: "撤销的" }));
    await run.approve(other);
    await run.undo(other);

    const last = await run.stage(longMetaEdit(body, { title: "终名" }));
    const { plot } = await run.candidateIndex();
    // The candidate must be rebuilt from the current index plus the pending chain. Had it kept the
    // index as of the applied edit, the undone title would still show up here.
    expect(plot.chapterCards.map(({ title }) => title)).not.toContain("撤销的");
    // The write stays undecided throughout, as neither title change depends on it.
    for (const proposal of [create, rename, last]) await run.approve(proposal);
    expect(chapterOf(await run.index()).title).toBe("终名");
  });
});

describe("a second edit of one text", () => {
  test("starts from the first while that is pending, and from the file once it is rejected", async () => {
    const run = await novelRun();
    const stored = await run.text(BODY);
    const first = await run.rewrite(BODY, "一");
    // The file still holds the stored text, but the pending first edit has replaced it as the
    // base, so a write that starts from the file is stale.
    await expect(run.rewrite(BODY, "二", stored)).rejects.toThrow("提案 base revision 已过期");
    const second = await run.rewrite(BODY, "二", "一");
    // The comparison is strict: two stagings in quick succession must still get different times.
    expect(second.createdAt > first.createdAt).toBe(true);

    // Unlike a create, a pending text edit can be rejected while a later one builds on it.
    await run.reject(first);
    await run.reject(second);
    expect((await run.rewrite(BODY, "三")).documentWrites[0]?.beforeContent).toBe(stored);
  });

  test("starts from the file, and not from the first, once that is undone", async () => {
    const run = await novelRun();
    const stored = await run.text(BODY);
    const first = await run.rewrite(BODY, "一");
    await run.approve(first);
    await run.undo(first);

    // The undo put the old text back, so the first edit's result is no longer a valid base.
    await expect(run.rewrite(BODY, "二", "一")).rejects.toThrow("提案 base revision 已过期");
    expect((await run.rewrite(BODY, "二")).documentWrites[0]?.beforeContent).toBe(stored);
  });

  test("starts from what the author typed after the first was applied", async () => {
    const run = await novelRun();
    await run.approve(await run.rewrite(BODY, "一"));
    const { projectRelativePath = "" } = await run.reader.resolveForStorage("longbook_small", BODY);
    // Writes to the file without any proposal, as the author's typing would.
    await run.storage.files.writer.write(pathOf(projectRelativePath), "一，作者续写");

    await expect(run.rewrite(BODY, "二", "一")).rejects.toThrow("提案 base revision 已过期");
    // A rewrite replaces the whole text, so it has to repeat the author's addition to keep it.
    await run.approve(await run.rewrite(BODY, "一，作者续写。二"));
    expect(await run.text(BODY)).toBe("一，作者续写。二");
  });
});

test("a file of foreshadowing changes that an older novel never had is empty, and can be written", async () => {
  const run = await novelRun();
  const { backend } = run.storage.files;
  // Deletes the chapter's file but leaves the index entry that points to it, then returns the
  // selection that the document storage reads and saves by.
  const selectionOf = async (chapterId: string) => {
    const chapter = (await run.index()).chapters.find(({ chapterCardId: id }) => id === chapterId);
    const { id: documentId = "", path: documentPath = "" } = chapter?.foreshadowingChanges ?? {};
    await backend.delete(pathOf(documentPath));
    const novel = { projectId: "longbook_small", workspaceType: "long" } as const;
    return { ...novel, documentId, documentPath, title: "伏笔变化" };
  };
  // Called for the deletion alone; the agent's route addresses the text by target and needs no
  // selection.
  await selectionOf("chapter_6");
  const byAgent = chapterTarget("chapter_6", "foreshadowing_changes");
  expect(await run.text(byAgent)).toBe("");
  const proposal = await run.rewrite(byAgent, "玉佩再现。");
  await run.approve(proposal);
  expect(await run.text(byAgent)).toBe("玉佩再现。");
  await run.undo(proposal);
  // The undo leads back to a text that reads as empty, which is how it read before the file was
  // written.
  expect(await run.text(byAgent)).toBe("");

  // Repeats the check on the author's route, where documents are read and saved directly without a
  // proposal.
  const byAuthor = await selectionOf("chapter_7");
  const { documents } = run.storage;
  expect(await documents.read(byAuthor)).toMatchObject({ content: "" });
  await documents.save(byAuthor, "玉佩易主。");
  expect(await documents.read(byAuthor)).toMatchObject({ content: "玉佩易主。" });
});

test("staging a tool call again returns the first proposal", async () => {
  const run = await novelRun();
  const stage = (title: string) => run.stage(longMetaEdit(BODY, { title }), { toolCallId: "call" });
  // The two stagings overlap and carry different titles under one tool call id. Both must yield
  // the same proposal, so the id decides and not the content.
  const [first, second] = await Promise.all([stage("一"), stage("二")]);
  expect(second).toEqual(first);
});

test("a write needs a complete read of a writable text", async () => {
  const run = await novelRun();
  const change = { mode: "rewrite", content: "新" } as const;
  const intent = { tool: "edit", target: BODY, summary: "改", change } as const;
  const { evidence, preparedDocumentWrites } = writeAfterRead(BODY, await run.text(BODY), "新");
  // The same writes, but claiming that there was no earlier text. That claim must not get round
  // the need for a read.
  const asNew = preparedDocumentWrites.map((w) => ({
    ...w,
    baseRevision: null,
    beforeContent: null,
  }));
  // Evidence that matches in everything but is marked as a partial read.
  const cut = evidence.map((read) => ({ ...read, complete: false }));

  await expect(run.stage(intent, { preparedDocumentWrites })).rejects.toThrow("读取证据不一致");
  await expect(run.stage(intent, { preparedDocumentWrites: asNew })).rejects.toThrow(
    "缺少完整读取",
  );
  await expect(run.stage(intent, { evidence: cut })).rejects.toThrow("不完整的读取结果");
  // chapter_1 lies within the chapters that the ledger already covers, so its handoff cannot be
  // rewritten.
  await expect(run.rewrite(chapterTarget("chapter_1", "handoff"), "新")).rejects.toThrow("只读");
});

describe("a continuity commit", () => {
  const decision = { foreshadowing_id: "foreshadow_1", beat_id: "beat_2", evidence: "玉佩再现" };
  // The default chapters come directly after chapter_4, where the ledger stands at the start.
  const commit = (chapterIds = ["chapter_5", "chapter_6"]) =>
    ({
      tool: "propose_continuity_commit",
      chapterIds,
      summary: "归档",
      foreshadowingDecisions: [{ ...decision, status: "committed" }],
    }) as const;
  // Saves bodies through chapter_7, one more than the default commit covers. A commit that names
  // chapter_7 then has a written body to work with, which the gap test relies on.
  async function runWithWrittenChapters() {
    const run = await novelRun();
    for (const id of ["chapter_5", "chapter_6", "chapter_7"]) {
      await run.approve(await run.rewrite(chapterTarget(id, "body"), `${id} 的正文。`));
    }
    return run;
  }

  test("takes its checkpoint from the run's pending proposals and writes the ledger", async () => {
    const run = await runWithWrittenChapters();
    // Left pending, so the commit can know this text only from the run's own proposals.
    const handoff = await run.rewrite(chapterTarget("chapter_6", "handoff"), "下一章从渡口开始。");
    const proposal = await run.stage(commit());
    // The lane is that of the last chapter, chapter_6, which serves as the checkpoint. The
    // handoff's content is the same before and after because the commit takes it over unchanged
    // from the pending proposal.
    expect(proposal).toMatchObject({
      kind: "continuity-commit",
      targetLane: "long:chapter:chapter_6:body",
      documentWrites: [
        { target: { document: "character_state" } },
        { beforeContent: "下一章从渡口开始。", finalContent: "下一章从渡口开始。" },
        { target: { document: "foreshadowing_changes" } },
      ],
    });
    // A pending commit closes the run to further edits until it is decided.
    await expect(run.stage(longMetaEdit(BODY, { title: "新" }))).rejects.toThrow("请先完成审批");

    await run.approve(handoff);
    // Taken after the handoff and before the commit, so that undoing the commit is expected to
    // keep the handoff.
    const uncommitted = await run.index();
    await run.approve(proposal);
    const { ledger, plot } = await run.index();
    expect(ledger.committedThroughChapterId).toBe("chapter_6");
    expect(plot.foreshadowing[0]?.status).toBe("progressing");
    // The new commit is the third in the ledger, at index 2, which matches sequence 3 in its
    // record file.
    const record = await run.storage.files.backend.read(
      pathOf(ledger.commits[2]?.recordFile.path ?? ""),
    );
    expect(JSON.parse(record)).toMatchObject({ sequence: 3, commitMessage: "归档" });

    await run.undo(proposal);
    expect(equalBusinessValue(await run.index(), uncommitted)).toBe(true);
    // Uses the ledger read before the undo, since the restored index no longer lists this commit
    // or its path.
    const recordPath = pathOf(ledger.commits[2]?.recordFile.path ?? "");
    expect(await run.storage.files.backend.exists(recordPath)).toBe(false);
  });

  test("lets a chapter be added before the chapters that it has recorded", async () => {
    const run = await runWithWrittenChapters();
    // A second run on the same storage holds the new chapter, which keeps it out of the candidate
    // that the first run's commit is planned on.
    const other = await agentRunOn(run.storage, "long", "longbook_small", "run_2");
    const meta = { volume_id: "volume_1", title: "番外" };
    const chapter = await other.stage(longCreate("chapter_card", "chapter_new", meta));
    const handoff = chapterTarget("chapter_6", "handoff");
    await run.approve(await run.rewrite(handoff, "下一章从渡口开始。"));
    await run.approve(await run.stage(commit()));
    await run.approve(chapter);
    const { ledger } = await run.index();
    // The added chapter comes ahead of chapter_6 and is not recorded, so the ledger's position
    // falls back from chapter_6 to chapter_5. The three commits themselves are kept.
    expect(ledger).toMatchObject({ committedThroughChapterId: "chapter_5" });
    expect(ledger.commits).toHaveLength(3);
  });

  test("with given outputs creates the continuity files that its chapter lacks", async () => {
    const run = await runWithWrittenChapters();
    const body = chapterTarget("chapter_5", "body");
    // Supplies the checkpoint texts within the request, so they need not be staged as separate
    // proposals first.
    const intent = {
      ...commit(["chapter_5"]),
      verifiedForeshadowBeatIds: ["beat_2"],
      checkpointOutputs: {
        checkpointChapterId: "chapter_5",
        characterStateContent: "状态",
        handoffContent: "交接",
        worldRevealsContent: "揭露",
        characterContinuity: [
          { characterId: "character_1", currentStateContent: "受伤", historyContent: "入京" },
        ],
      },
    };
    // Makes read evidence for the body as if the given text had been seen; the write that comes
    // with it is dropped.
    const evidenceOf = (seen: string) => ({ evidence: writeAfterRead(body, seen, "").evidence });
    await expect(run.stage(intent)).rejects.toThrow("缺少每章正文的完整读取证据");
    // Evidence is present this time, but for a text other than the stored one, so it fails as out
    // of date and not as absent.
    await expect(run.stage(intent, evidenceOf("旧文"))).rejects.toThrow("revision 已变化");

    await run.approve(await run.stage(intent, evidenceOf(await run.text(body))));
    expect(await run.text(chapterTarget("chapter_5", "world_reveals"))).toBe("揭露");
    const latest = { workspaceType: "long", kind: "character", id: "character_1" } as const;
    // Reads the character without naming a chapter. That gives the latest state, which carries the
    // committed text and cannot be edited.
    expect(
      await run.reader.read("longbook_small", { ...latest, document: "current_state" }),
    ).toMatchObject({ title: "沈青 · 当前状态", content: "受伤", readOnly: true });
  });

  test("of an earlier chapter leaves the latest state to the later one", async () => {
    const run = await runWithWrittenChapters();
    const character = { kind: "continuity_character", character_id: "character_1" } as const;
    // Writes a character's state and history for one chapter, approves both, and then commits that
    // chapter alone.
    const record = async (id: string, state: string) => {
      const { kind, character_id } = character;
      const meta = { character_id, document: "current_state", chapter_card_id: id } as const;
      const written = [
        await run.stage(longCreate(kind, character_id, meta, state)),
        await run.rewrite(continuityTarget(character_id, "history", id), "历史", ""),
      ];
      for (const proposal of written) await run.approve(proposal);
      const decisions = { foreshadowingDecisions: commit().foreshadowingDecisions };
      const none = { foreshadowingDecisions: [] };
      // The decision on beat_2 goes with chapter_5 only, so the two commits do not both decide it.
      const intent = { ...commit([id]), ...(id === "chapter_5" ? decisions : none) };
      await run.approve(await run.stage(intent));
    };
    // The later chapter is recorded first, so the order of commits is the reverse of the story
    // order.
    await record("chapter_6", "在渡口");
    await record("chapter_5", "在山上");
    const latest = { workspaceType: "long", kind: "character", id: "character_1" } as const;
    const read = await run.reader.read("longbook_small", { ...latest, document: "current_state" });
    // The state follows story order: chapter_5 was committed last, yet chapter_6 still supplies
    // the latest text.
    expect(read.content).toBe("在渡口");
    expect(read.metadataLines).toContain("chapter_id: chapter_6");
    const { readOnly } = await run.reader.read(
      "longbook_small",
      chapterTarget("chapter_5", "handoff"),
    );
    expect(readOnly).toBe(true);
    // chapter_5's handoff is now closed, while that of chapter_6, the latest recorded chapter, can
    // still be changed.
    await run.approve(await run.rewrite(chapterTarget("chapter_6", "handoff"), "船到了。"));
  });

  test("of a recorded chapter says how it can be recorded again", async () => {
    const run = await runWithWrittenChapters();
    await run.approve(await run.rewrite(chapterTarget("chapter_6", "handoff"), "从渡口开始。"));
    const recorded = await run.approve(await run.stage(commit()));
    // Editing a recorded body is allowed but does not reopen its chapters, so the next commit is
    // refused.
    await run.approve(await run.rewrite(BODY, "改过的正文。"));
    await expect(run.stage(commit())).rejects.toThrow(
      "第5章、第6章已经写入连续性账本。确需重新登记时，请用户先",
    );
    // Undoing the commit works despite the edit made since, and frees both chapters to be recorded
    // again with the new text.
    await run.undo(recorded);
    expect((await run.approve(await run.stage(commit()))).status).toBe("applied");
  });

  test("is not applied to chapters that are not what was read", async () => {
    const run = await runWithWrittenChapters();
    const body = chapterTarget("chapter_5", "body");
    const edit = await run.rewrite(body, "改过的正文。");
    // Planned on the pending edit, so it rests on a text that the file does not hold yet.
    const proposal = await run.stage(commit());
    await expect(run.approve(proposal)).rejects.toThrow("归档所依据的正文还没有保存");
    await run.approve(edit);
    const later = await agentRunOn(run.storage, "long", "longbook_small", "run_2");
    // Another run empties the body after the edit was saved, so the file differs from what the
    // commit was planned on for a second time.
    const emptied = await later.approve(await later.rewrite(body, ""));
    await expect(run.retry(proposal)).rejects.toThrow("归档所依据的正文还没有保存");
    expect((await run.index()).ledger.committedThroughChapterId).toBe("chapter_4");
    await later.undo(emptied);
    // The undo restores the text that the commit had read, and the same proposal now applies. The
    // comparison is thus made afresh on each attempt.
    expect((await run.retry(proposal)).status).toBe("applied");
  });

  test("is refused for a gap between its chapters and for a blank handoff", async () => {
    const run = await runWithWrittenChapters();
    // chapter_6 is left out between the two.
    await expect(run.stage(commit(["chapter_5", "chapter_7"]))).rejects.toThrow("连续章节");
    // A lone line break counts as blank.
    await run.approve(await run.rewrite(chapterTarget("chapter_6", "handoff"), "\n"));
    await expect(run.stage(commit())).rejects.toThrow("未登记归档：第6章 · handoff 尚为空。");
  });
});
