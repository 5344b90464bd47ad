/*
 * Plays the model's part against a real gateway over an in-memory platform and checks three
 * things: the Chinese result text, the proposals collected and the stored file. One harness opens
 * a work and turns each helper call into a tool call with its own id, by default in a reply of its
 * own. Proposals gather in one list in the order they are made, and the tests approve or reject
 * them by their place in it. The book and novel suites add their own shortcuts to the harness. A
 * step's place matters, since a read counts only from the next reply on and a refused call adds
 * nothing to the list.
 */
import { describe, expect, test } from "vitest";
import { composeProposals } from "@/application/compose-proposals";
import type { AgentApprovalMode } from "@/domain/agent/run-request";
import type { AgentWorkspacePort } from "@/domain/agent/workspace-port";
import { canonicalChapterFiles } from "@/domain/novels/files/canonical-chapter-files";
import type { AgentProposal } from "@/domain/proposals/proposal";
import { memoryPlatform } from "@/platform/memory/platform";
import { projectFilePath } from "@/storage/files/layout/project-paths";
import { newScript, newStory } from "../../../../tests/support/storage/books";
import { agentRunOn } from "../../../../tests/support/storage/staging";
import { appStorageOn, newNovel } from "../../../../tests/support/storage/workspace";
import { AgentToolGatewayV1 } from "./tool-gateway";

/**
 * Factories rather than values, so each test starts from a new manifest.
 */
const TEMPLATES = { short: newStory, script: newScript, long: newNovel };

/** A gateway over the real port and files of a new work. */
async function openWork(
  workspaceType: keyof typeof TEMPLATES,
  approvalMode: AgentApprovalMode = "request-approval",
) {
  const device = memoryPlatform();
  await device.claimWorkspace();
  const storage = appStorageOn(device);
  const template = TEMPLATES[workspaceType]();
  await storage.workspace.bootstrap();
  await storage.workspace.createProject(template);
  const { workspacePort, agentState } = composeProposals(storage);
  const port: AgentWorkspacePort = workspacePort;
  const projectId = template.manifest.id;
  // Stores the reply to which the run's proposals belong.
  await agentRunOn(storage, workspaceType, projectId);
  const gateway = new AgentToolGatewayV1(port, {
    runId: "run_1",
    projectId,
    workspaceType,
    approvalMode,
    materialRevisions: new Map([["material:lib:sea", "first"]]),
  });

  // One signal serves every call of this work, forks included, so a single abort stops them all.
  const stop = new AbortController();
  const proposals: AgentProposal[] = [];
  // Shared by the gateway and its forks, because they stage under one run id and their call ids
  // must not collide.
  let calls = 0;
  const toolsOf = (executor: AgentToolGatewayV1) => {
    /** Each is a reply of its own, unless it goes on with the last one. */
    const call = async (intent: object, inSameReply = false) => {
      calls += 1;
      // Without this, a read and the edit after it would fall into one reply, and the edit could
      // be refused as made before its result was seen.
      if (!inSameReply) executor.startReply();
      const id = `call_${calls}`;
      const { content } = await executor.execute(id, intent, stop.signal);
      // Gives null when the call proposed nothing, so places in the list count proposals, not
      // calls. A refused edit between two good ones leaves them neighbours.
      const proposal = executor.consumeProposal(id);
      if (proposal) proposals.push(proposal);
      return content;
    };
    // What goes in `more` lands beside `change` in the intent, which is where allowOverwrite and
    // longMeta belong.
    const edit = (target: object, change: object, more = {}) =>
      call({ tool: "edit", target, summary: "修改", change, ...more });
    return {
      call,
      edit,
      read: (target: object) => call({ tool: "read", target, includeAllSections: false }),
      write: (target: object, content: string, allowOverwrite = false) =>
        edit(target, { mode: "rewrite", content }, { allowOverwrite }),
      replace: (target: object, originalText: string, replacementText: string) =>
        edit(target, { mode: "replace", replacements: [{ originalText, replacementText }] }),
      remove: (target: object) => call({ tool: "delete", target, summary: "删除" }),
    };
  };
  // A place works as in `at()`: 0 is the first proposal of the run and -1 the newest, whether the
  // gateway or a fork made it.
  const reservation = (place: number) => ({
    proposalId: proposals.at(place)?.id ?? "",
    proposalRevision: 1,
  });
  return {
    ...toolsOf(gateway),
    // A fork gets the same helpers and adds to the same list, so `approve()` after a fork's edit
    // takes the fork's proposal.
    fork: () => toolsOf(gateway.fork()),
    approve: (place = -1) => agentState.approveProposal(reservation(place)),
    reject: (place = -1) => agentState.rejectProposal(reservation(place)),
    fileOf: (path: string) => projectFilePath(workspaceType, projectId, path),
    backend: storage.files.backend,
    port,
    gateway,
    proposals,
    projectId,
    stop,
  };
}

/** The same for a book whose first section holds a text. */
async function openBook(type: "short" | "script" = "short", mode?: AgentApprovalMode) {
  const work = await openWork(type, mode);
  // Calls the factory a second time to learn ids and paths. This works only as long as each call
  // gives the same ones as the call that created the project.
  const { manifest } = TEMPLATES[type]();
  const [first] = manifest.draft.sections;
  const path = work.fileOf(first?.body.path ?? "");
  // Passing undefined as the id picks the first section, so `section(undefined,
  // "character_state")` is another document of the same section.
  const section = (id = first?.id, document = "body") => ({
    workspaceType: type,
    kind: "draft_section",
    id,
    document,
  });
  // Goes straight to the file, past the gateway and the port, so neither is told that the text has
  // changed.
  const authorTypes = (text: string) => work.backend.write(path, text);
  await authorTypes("雨停了。她推开门。");
  return {
    ...work,
    section,
    body: section(),
    stage: { workspaceType: type, kind: "plot_stage", id: manifest.plotStages[0]?.id },
    authorTypes,
    // The file itself, without waiting proposals; `read` shows the text with them.
    stored: () => work.backend.read(path),
    readAll: () =>
      work.call({
        tool: "read",
        target: { workspaceType: type, kind: "draft", id: "draft" },
        includeAllSections: true,
      }),
    // The new section is known by its provisional id, section_new, in later reads and edits, both
    // before and after approval.
    createSection: (initialContent: string) =>
      work.call({
        tool: "create",
        workspaceType: type,
        entity: "draft_section",
        provisionalId: "section_new",
        parentId: null,
        afterId: null,
        title: "尾声",
        summary: "新建尾声",
        wordCountRequirement: "",
        initialContent,
      }),
  };
}

/**
 * Matches the refusal for a text that the agent hasn't read in its present state. The pattern is
 * open at the end, so a reason may follow.
 */
const READ_FIRST = /^未修改：请先用 read 完整读取「.+」。/;

describe("in a book", () => {
  test("text is changed only after a read, and replaced as a whole only on purpose", async () => {
    const { read, write, replace, body, proposals, stored } = await openBook();
    // Twice: the gateway's own look at the text is no read by the model.
    expect(await replace(body, "雨", "雪")).toMatch(READ_FIRST);
    expect(await write(body, "天亮了。", true)).toMatch(READ_FIRST);
    await read(body);
    // The read now allows a change, but a whole rewrite of a text that isn't empty also needs the
    // explicit flag.
    expect(await write(body, "天亮了。")).toContain("allow_overwrite_existing=true");
    // The text has two full stops, so it is unclear which one is meant.
    expect(await replace(body, "。", "！")).toContain("原文片段出现多次");
    // All four attempts above were refused before staging.
    expect(proposals).toEqual([]);

    // The count takes in punctuation but not the space: 天, 亮, 了 and 。 make 4.
    expect(await write(body, "天 亮了。", true)).toMatch(
      /^已形成待审提案：修改\n.*／body）.*：4 字$/,
    );
    // Staging leaves the file alone; only approval writes it.
    expect(await stored()).toBe("雨停了。她推开门。");
  });

  test("a document with only its generated heading is written without a read", async () => {
    // The stage's text is nothing the model could lose by overwriting it, so neither a read nor
    // the overwrite flag is asked for.
    const { write, stage } = await openBook("short", "auto");
    expect(await write(stage, "主线")).toMatch(/^已提交：修改\n已提交自动保存/);
  });

  test("edits build on each other, and every kind of read shows them", async () => {
    const { read, readAll, replace, createSection, approve, body, stored } = await openBook();
    await readAll();
    await replace(body, "雨", "大雪");
    await createSection("灯灭了。");
    // The file still begins with 雨; the read shows the waiting edit on top of it.
    expect(await read(body)).toBe("大雪停了。她推开门。");
    // The total covers both sections with their waiting changes: 5 and 5 for the two sentences of
    // the first, 4 for the new one, 14 in all.
    expect(await readAll()).toMatch(
      /合计字数：14 字.*大雪停了。她推开门。.*尾声｜id=section_new.*灯灭了。$/s,
    );
    expect(await read({ workspaceType: "short", kind: "draft", id: "draft" })).toMatch(
      /正文总字数：14 字.*尾声（id=section_new；字数要求=未设置；正文字数=4/s,
    );

    // 大雪 stands only in the waiting text, so this edit can find its passage only if it builds on
    // the first proposal.
    await replace(body, "大雪", "风");
    // In the order they were made: the first edit, the new section, then the edit that builds on
    // the first.
    for (const place of [0, 1, 2]) await approve(place);
    expect(await stored()).toBe("风停了。她推开门。");
  });

  test("a rejected change is gone from reads and from the next edit", async () => {
    const { read, readAll, replace, reject, approve, body, stored } = await openBook();
    await read(body);
    await replace(body, "雨", "雪");
    await replace(body, "她", "他");
    // Takes back 她 to 他 only; the edit of 雨 before it goes on waiting.
    await reject();

    // The text that the agent knew from its own last edit no longer exists, so it must read again,
    // and the message names the rejection as the cause.
    expect(await replace(body, "门", "窗")).toMatch(/请先用 read.*被拒绝/);
    expect(await readAll()).toContain("雪停了。她推开门。");
    // With both edits rejected, a read comes back to the stored text.
    await reject(0);
    expect(await read(body)).toBe("雨停了。她推开门。");
    await replace(body, "门", "窗");
    await approve();
    expect(await stored()).toBe("雨停了。她推开窗。");
  });

  test("after a conflict with the author's typing, a new read lets the run go on", async () => {
    const { read, replace, approve, authorTypes, body, stored } = await openBook("short", "auto");
    await read(body);
    await replace(body, "雨", "雪");
    await authorTypes("雨停了。她关上门。");
    // The stored line is no longer the one that the waiting proposal was based on, so approval
    // throws and the author's text stays.
    await expect(approve()).rejects.toThrow();

    expect(await replace(body, "门", "窗")).toMatch(READ_FIRST);
    expect(await read(body)).toBe("雨停了。她关上门。");
    await replace(body, "门", "窗");
    await approve();
    // The sentence begins with 雨 again: the conflicting edit is dropped and isn't carried into the
    // new proposal.
    expect(await stored()).toBe("雨停了。她关上窗。");
  });

  test("while the author writes on, sentences can be replaced, but not the whole text", async () => {
    const { read, write, replace, approve, authorTypes, body, stored } = await openBook(
      "short",
      "auto",
    );
    await read(body);
    // Each string comes apart into its two characters, the one to replace and its replacement.
    for (const [from = "", to = ""] of ["雨雪", "她他", "门窗"]) {
      expect(await replace(body, from, to)).toMatch(/^已提交/);
      await approve();
      // Adds a sentence that the agent hasn't read, once in each round.
      await authorTypes(`${await stored()}灯亮着。`);
      // The agent's knowledge of the sentence it replaces is enough for a replacement, but a
      // rewrite would also wipe out the new sentence.
      expect(await write(body, "天亮了。", true)).toMatch(READ_FIRST);
    }
    // After three rounds 灯亮着。 stands there three times, so the passage is ambiguous.
    expect(await replace(body, "灯亮", "灯灭")).toContain("出现多次");
    expect(await stored()).toBe("雪停了。他推开窗。灯亮着。灯亮着。灯亮着。");
    await read(body);
    expect(await write(body, "天亮了。", true)).toMatch(/^已提交/);
  });

  test("sentences can be replaced while the author's typing is being saved, but not the whole text", async () => {
    const work = await openBook("short", "auto");
    const { read, write, replace, approve, port, authorTypes, body, stored } = work;
    // Bound to the port, since the wrapper below calls it as a plain function.
    const stageProposal = port.stageProposal.bind(port);
    // The author's typing lands after the gateway has looked at the text and before the proposal
    // is staged, which the gateway's own check of reads can't notice.
    port.stageProposal = async (request, signal) => {
      await authorTypes(`${await stored()}\n\n灯亮着。`);
      return stageProposal(request, signal);
    };
    await read(body);
    expect(await replace(body, "雨", "雪")).toMatch(/^已提交/);
    await approve();
    // Both survive: the replaced sentence and the paragraph that came in during staging.
    expect(await stored()).toBe("雪停了。她推开门。\n\n灯亮着。");
    await read(body);
    // The wrapper types once more during this call. The gateway has let the rewrite pass, so the
    // refusal comes from staging, as an exception and not as a result text.
    await expect(write(body, "天亮了。", true)).rejects.toThrow("请重新完整读取");
  });

  test("who reads and replaces the whole text in one reply has not seen it", async () => {
    const { call, read, write, replace, body } = await openBook();
    const change = { mode: "rewrite", content: "天亮了。" };
    // Written out by hand because the `write` helper can't stay in the last reply.
    const rewrite = { tool: "edit", target: body, summary: "重写", change, allowOverwrite: true };
    await read(body);
    // The model sends all calls of a reply before it sees any of their results, so the read just
    // above doesn't count yet.
    expect(await call(rewrite, true)).toMatch(/^未修改：请先用 read .*同一条回复/);
    expect(await replace(body, "雨", "雪")).toMatch(/^已形成待审提案/);
    // No read is needed in between: the agent knows the text that its own replacement left.
    expect(await write(body, "天亮了。", true)).toMatch(/^已形成待审提案/);
  });

  test("a change that the run has made is not made again, by a fork neither", async () => {
    const { call, read, write, replace, reject, fork, body, proposals } = await openBook();
    const ALREADY_MADE = /^无需修改：本轮已经做过这项修改/;
    // Forked before anything happens, so what it knows of later changes comes from the state it
    // shares with the gateway.
    const member = fork();
    await read(body);
    await replace(body, "推开门。", "推开门。灯灭了。");
    // The passage 推开门。 is still there after the first edit, so a second pass would give
    // 推开门。灯灭了。灯灭了。 if it weren't caught.
    expect(await replace(body, "推开门。", "推开门。灯灭了。")).toMatch(ALREADY_MADE);
    await member.read(body);
    // The passage quoted is a longer one, yet the change is the same. A comparison of the
    // arguments alone would let it through.
    expect(await member.replace(body, "她推开门。", "她推开门。灯灭了。")).toMatch(ALREADY_MADE);
    // A rewrite to the text as it stands gets a message of its own, even without the overwrite
    // flag.
    expect(await write(body, "雨停了。她推开门。灯灭了。")).toMatch(/^无需修改：.*现有文本相同/);
    expect(proposals).toHaveLength(1);

    await reject();
    // Rejection makes the read out of date, and that is reported before any question of a repeat.
    expect(await replace(body, "推开门。", "推开门。灯灭了。")).toMatch(READ_FIRST);
    await read(body);
    const replacements = [{ originalText: "推开门。", replacementText: "推开门。灯灭了。" }];
    const change = { mode: "replace", replacements };
    // Still in the reply of the read above, so the new text hasn't been seen.
    expect(await call({ tool: "edit", target: body, summary: "再来", change }, true)).toMatch(
      READ_FIRST,
    );
    // In the next reply the same edit passes, because a rejected change no longer counts as made.
    expect(await replace(body, "推开门。", "推开门。灯灭了。")).toMatch(/^已形成待审提案/);
  });

  test("an edit succeeds when the one before it is approved just ahead of its staging", async () => {
    const { read, replace, approve, port, body, stored } = await openBook("short", "auto");
    await read(body);
    await replace(body, "雨", "雪");
    const stageProposal = port.stageProposal.bind(port);
    // The proposal being staged isn't in the list yet, so `approve()` takes the one before it. The
    // base of the new edit thus turns from a waiting text into a stored one at the last moment.
    port.stageProposal = (...request) => approve().then(() => stageProposal(...request));
    await replace(body, "她", "他");
    await approve();
    expect(await stored()).toBe("雪停了。他推开门。");
  });

  test("a deleted section can't be read, until its deletion is rejected", async () => {
    const { read, readAll, replace, remove, reject, createSection, section, body } =
      await openBook();
    await createSection("灯灭了。");
    await read(body);
    await replace(body, "雨", "雪");
    await remove(body);

    // The deletion covers the section's other documents too, and both reads and edits throw
    // instead of returning a refusal.
    await expect(read(section(undefined, "character_state"))).rejects.toThrow("本轮已提交删除");
    await expect(replace(body, "雪", "风")).rejects.toThrow("本轮已提交删除");
    expect(await readAll()).not.toContain("推开门");
    await reject();
    // Only the deletion was rejected, so the edit made before it shows again.
    expect(await read(body)).toBe("雪停了。她推开门。");
  });

  test("accepting a later change doesn't hide the earlier ones", async () => {
    const { call, read, readAll, replace, createSection, approve, section, body } =
      await openBook();
    await createSection("灯灭了。");
    await read(body);
    await replace(body, "雨", "雪");
    // Approves the edit, place 1, while the creation at place 0 still waits.
    await approve();
    expect(await readAll()).toMatch(/雪停了。.*尾声｜id=section_new.*灯灭了。$/s);
    const again = section("section_new");
    // Allowed without a separate read of the section, since reading the whole draft has just shown
    // its text.
    expect(await replace(again, "灯", "烛")).toMatch(/^已形成待审提案/);
    const title = { mode: "metadata", title: "终章" };
    expect(await call({ tool: "edit", target: again, summary: "改名", change: title })).toMatch(
      /^已形成待审提案/,
    );
    // Place 1 is approved already; the rest follow in the order in which they build on each other.
    for (const place of [0, 2, 3]) await approve(place);
    expect(await read(again)).toBe("烛灭了。");
  });

  test("under automatic approval, what builds on a waiting change waits too", async () => {
    const { read, write, remove, replace, approve, stage, body } = await openBook("short", "auto");
    await write(stage, "旧主线");
    await approve();
    // The deletion of a stage waits even in automatic mode.
    expect(await remove(stage)).toMatch(/^已形成待审提案/);
    // Builds on the emptied stage, so it can't be saved before the deletion is decided.
    expect(await write(stage, "新主线")).toMatch(/^已形成待审提案/);
    await read(body);
    // The body has nothing to do with the waiting deletion, so it is still saved automatically.
    expect(await replace(body, "雨", "雪")).toMatch(/^已提交/);
    // Here -1 is the body's edit at place 3. Places 1 and 2 must keep their order, or the stage
    // would not end with the new text.
    for (const place of [-1, 1, 2]) await approve(place);
    expect(await read(stage)).toBe("新主线");
  });

  test("deleting a plot stage empties its text, once", async () => {
    const { write, remove, read, stage } = await openBook();
    await write(stage, "主线");
    await remove(stage);
    // The stage stays readable after its deletion, unlike a draft section, which throws.
    expect(await read(stage)).toBe("");
    expect(await remove(stage)).toMatch(/^无需删除：《.+》的内容已经为空。$/);
  });

  test("a fork sees the run's changes, and nobody overwrites what they haven't read", async () => {
    const { read, write, replace, fork, body } = await openBook();
    const member = fork();
    await read(body);
    await replace(body, "雨", "雪");
    // The fork shares the run's changes but not what the gateway has read, so it needs a read of
    // its own.
    expect(await member.replace(body, "她", "他")).toMatch(READ_FIRST);
    expect(await member.read(body)).toBe("雪停了。她推开门。");
    await member.replace(body, "她", "他");
    // The gateway knew the text with 雪, but the fork has since changed 她 to 他, which the gateway
    // hasn't seen.
    expect(await write(body, "重写", true)).toMatch(READ_FIRST);
  });

  test("a script takes no table, by edit or by create, and warns of missing scenes", async () => {
    const { read, write, createSection, body, proposals } = await openBook("script");
    const table = "| 角色 | 台词 |\n| --- | --- |";
    await read(body);
    // A table throws and leaves no proposal, while a text without a scene heading is proposed with
    // a warning.
    await expect(write(body, table, true)).rejects.toThrow("剧本正文不能包含 Markdown 表格。");
    await expect(createSection(table)).rejects.toThrow("剧本正文不能包含 Markdown 表格。");
    await write(body, "△ 雨停了。", true);
    expect(proposals).toMatchObject([
      { impactPreview: { warnings: [expect.stringContaining("场景标题")] } },
    ]);
  });

  test("a call for another work, or after a stop, is refused", async () => {
    const { read, body, stop } = await openBook();
    await expect(read({ ...body, workspaceType: "script" })).rejects.toThrow("不属于当前作品");
    // Not awaited on purpose: the call has passed the check at its start and is under way when the
    // stop comes. The next read fails at that first check, with another message.
    const late = read(body);
    stop.abort();
    await expect(late).rejects.toThrow("运行已停止。");
    await expect(read(body)).rejects.toThrow("当前运行已停止。");
  });
});

describe("in a novel", () => {
  // Leaves the `document` key out altogether when none is given, as for records such as volumes
  // and events.
  const long = (kind: string, id: string, document?: string) => ({
    workspaceType: "long",
    kind,
    id,
    ...(document && { document }),
  });

  async function openNovel(mode?: AgentApprovalMode) {
    const work = await openWork("long", mode);
    // The id serves as the provisional id, and the tests go on using it after approval. Volumes
    // and chapters are linked through `volume_id` in the fields, not through `parentId`.
    const create = (id: string, kind: string, meta: object, content = "", inSameReply = false) => {
      const intent = {
        tool: "create",
        workspaceType: "long",
        entity: "long_object",
        provisionalId: id,
        parentId: null,
        title: "新对象",
        summary: "新建",
        input: { kind, meta, content },
        activeChapterId: null,
      };
      return work.call(intent, inSameReply);
    };
    const list = (scopeId: string) => work.call({ tool: "list", stage: "plot_design", scopeId });
    return { ...work, create, list };
  }

  test("new objects are listed, read and edited before any is approved", async () => {
    const { create, list, read, write, replace, approve } = await openNovel();
    const volume = long("volume", "volume_new");
    const body = long("chapter", "chapter_new", "body");
    expect(await create("volume_new", "volume", { title: "潮" }, "她回到岛上。")).toMatch(
      /新目标：id=volume_new\n潮（文档标识=volume_new）.*：6 字$/,
    );
    await create("chapter_new", "chapter_card", { title: "归来", volume_id: "volume_new" });
    // The chapter is listed under its volume although both are still waiting.
    expect(await list("volume_new")).toContain("- chapter_new 归来");

    // Having created an object doesn't count as having read its text.
    expect(await replace(volume, "岛", "船")).toMatch(READ_FIRST);
    expect(await read(volume)).toMatch(
      /title: 潮\n.*\n（同轮候选内容，尚未落盘）\n\n她回到岛上。$/,
    );
    await replace(volume, "岛", "船");
    // The new chapter's body has no text yet, so it may be written without a read.
    await write(body, "雨停了。");

    // Volume, chapter, edit of the volume, text of the chapter: the later ones need the earlier
    // ones to exist. The refused edit took no place.
    for (const place of [0, 1, 2, 3]) await approve(place);
    expect(await read(volume)).toMatch(/当前字数：6 字\n\n她回到船上。$/);
    expect(await read(body)).toMatch(/雨停了。$/);
  });

  test("a repeated call creates no second object, unless the first was rejected", async () => {
    const { create, reject, proposals } = await openNovel();
    const volume = (id: string, title: string) => create(id, "volume", { title }, `${id}的概要`);
    await volume("volume_1", "潮");
    // Another id and another outline don't help: in a later reply the same title alone marks the
    // call as a repeat.
    expect(await volume("volume_2", "潮")).toMatch(/^无需修改：.*（id=volume_1）/);
    expect(await volume("volume_3", "汐")).toMatch(/^已形成待审提案/);
    await reject(0);
    expect(await volume("volume_4", "潮")).toMatch(/^已形成待审提案/);
    // The objects of the first, third and fourth calls; the second call proposed nothing.
    expect(proposals).toHaveLength(3);
  });

  test("one reply may create several objects of one title, but none twice", async () => {
    const { create } = await openNovel();
    // The second and third calls stay in the reply of the first. There the content tells objects
    // apart: 退潮 is new, but a second 涨潮 repeats volume_1.
    const volume = (id: string, plan: string) =>
      create(id, "volume", { title: "待定" }, plan, id !== "volume_1");
    expect(await volume("volume_1", "涨潮")).toMatch(/^已形成待审提案/);
    expect(await volume("volume_2", "退潮")).toMatch(/^已形成待审提案/);
    expect(await volume("volume_3", "涨潮")).toMatch(/^无需修改：.*（id=volume_1）/);
  });

  test("a record's own text may come with each change of its fields", async () => {
    const { create, read, edit } = await openNovel();
    await create("volume_1", "volume", { title: "潮" }, "海水涨了。");
    const volume = { workspaceType: "long", kind: "volume", id: "volume_1" };
    const sameText = { mode: "rewrite", content: "海水涨了。" };
    const rename = (title: string) =>
      edit(volume, sameText, { allowOverwrite: true, longMeta: { title } });
    await read(volume);
    // The same change of fields is let through twice and refused the third time, so both calls
    // with 沫 pass here and the one after the loop doesn't.
    for (const title of ["汐", "浪", "沫", "沫"]) {
      expect(await rename(title)).toMatch(/^已形成待审提案/);
    }
    expect(await rename("沫")).toMatch(/^无需修改：本轮已经做过这项修改/);
  });

  test("accepting or rejecting later changes hides no earlier one", async () => {
    const { create, list, read, write, edit, remove, approve, reject } = await openNovel();
    await create("event_storm", "story_event", { title: "风暴" });
    await create("volume_new", "volume", { title: "潮" });
    await create("chapter_new", "chapter_card", { title: "归来", volume_id: "volume_new" });
    await create("event_fire", "story_event", { title: "失火" });
    // Approves the fire only; the storm, the volume and the chapter made before it go on waiting.
    await approve();
    // Each round adds a proposal and rejects it at once, under a title of its own so that none is
    // taken for a repeat.
    for (const n of [1, 2, 3, 4, 5, 6, 7, 8, 9]) {
      await edit(
        long("event", "event_fire"),
        { mode: "metadata", title: `${n}` },
        { longMeta: { title: `${n}` } },
      );
      await reject();
    }
    // The list joins an object that still waits with one that is already stored.
    expect(await list("book_line")).toMatch(/event_storm.*event_fire/s);
    expect(await read(long("event", "event_storm"))).toContain("风暴（event_storm）");
    const body = long("chapter", "chapter_new", "body");
    expect(await write(body, "雨停了。")).toMatch(/^已形成待审提案/);

    await remove(long("event", "event_storm"));
    await create("event_rain", "story_event", { title: "雨" });
    await approve();
    // The deletion of the storm still waits, and approving the rain after it must not bring the
    // storm back.
    expect(await list("book_line")).not.toContain("event_storm");
  });

  test("an emptied text waits for the author, whatever is left of it", async () => {
    const { create, read, write, approve } = await openNovel("auto");
    const texts = [long("volume", "volume_new"), long("chapter", "chapter_new", "body")];
    await create("volume_new", "volume", { title: "潮" });
    await create("chapter_new", "chapter_card", { title: "归来", volume_id: "volume_new" });
    for (const place of [0, 1]) await approve(place);
    for (const text of texts) {
      expect(await write(text, "她回到岛上。")).toMatch(/^已提交/);
      await approve();
      // Nothing at all, white space, two characters that show no ink, and a heading without text:
      // all count as emptied.
      for (const blank of ["", " \n", "\u200b", "\u3164", "# 归来"]) {
        await read(text);
        // Waits for approval although the mode is automatic, unlike the first write above.
        expect(await write(text, blank, true)).toMatch(/^已形成待审提案/);
        await approve();
        // Fills the text again, so that the next round has something to empty.
        await write(text, `她回到岛上。${blank}`, true);
        await approve();
      }
    }
  });

  test("a stored chapter is read under the title that a waiting proposal gives it", async () => {
    const { create, edit, read, approve } = await openNovel();
    const body = long("chapter", "chapter_new", "body");
    await create("volume_new", "volume", { title: "潮" });
    await create("chapter_new", "chapter_card", { title: "归来", volume_id: "volume_new" });
    for (const place of [0, 1]) await approve(place);
    await edit(body, { mode: "metadata", title: "离岛" }, { longMeta: { title: "离岛" } });
    // The stored chapter is still called 归来; the new title comes from the waiting rename.
    expect(await read(body)).toMatch(/^离岛 · body（/);
  });

  test("a text whose lines the author has changed since is read as theirs", async () => {
    const { create, read, write, approve, backend, fileOf } = await openNovel("auto");
    await create("volume_new", "volume", { title: "潮" });
    await create("chapter_new", "chapter_card", { title: "归来", volume_id: "volume_new" });
    for (const place of [0, 1]) await approve(place);
    const body = long("chapter", "chapter_new", "body");
    await write(body, "雨停了。");
    const { path } = canonicalChapterFiles("chapter_new", "").body;
    // The agent's 雨停了。 hasn't been approved at this point. The author's file wins over it in the
    // read below.
    await backend.write(fileOf(path), "雪停了。");
    expect(await read(body)).toMatch(/当前字数：4 字\n\n雪停了。$/);
  });

  test("a rejected object is gone from the lists", async () => {
    const { create, list, reject } = await openNovel();
    await create("event_storm", "story_event", { title: "风暴" });
    expect(await list("book_line")).toContain("event_storm");
    await reject();
    expect(await list("book_line")).not.toContain("event_storm");
  });

  test("a thread whose text the index reformats is edited again without a new read", async () => {
    const { create, read, write, replace, approve } = await openNovel("auto");
    const thread = long("foreshadow", "foreshadow_lamp");
    await create("foreshadow_lamp", "foreshadowing", { title: "灯" });
    expect(await read(thread)).toContain("（本轮已提交自动保存的修改内容）");
    // Sent as one bare line; the index files it under a heading of its own, as the last read
    // shows.
    await write(thread, "谁点的灯？", true);
    for (const place of [0, 1]) await approve(place);
    // Works without a read only because the gateway remembers the text as the index renders it,
    // not as the model sent it.
    expect(await replace(thread, "点的", "熄的")).toMatch(/^已提交/);
    expect(await read(thread)).toContain("## 核心问题\n\n谁熄的灯？");
  });

  test("a volume's new text is proposed even when the chapter order sent with it is the old one", async () => {
    const { create, edit, read, approve } = await openNovel();
    const volume = long("volume", "volume_new");
    const sameOrder = { longMeta: { chapter_order: ["chapter_new"] } };
    await create("volume_new", "volume", { title: "潮" });
    await create("chapter_new", "chapter_card", { title: "归来", volume_id: "volume_new" });
    // The order sent is the present one and the title is the same, so on its own this edit changes
    // nothing.
    expect(await edit(volume, { mode: "metadata", title: "潮" }, sameOrder)).toMatch(/^无需修改/);

    // The same order again, but now the text makes it a real change.
    await edit(volume, { mode: "rewrite", content: "她回到岛上。" }, sameOrder);
    for (const place of [0, 1, 2]) await approve(place);
    expect(await read(volume)).toMatch(/\n\n她回到岛上。$/);
  });

  test("a renamed character is read under the new name, and the same name changes nothing", async () => {
    const { create, edit, read, proposals } = await openNovel();
    const profile = long("character", "character_lin", "core_profile");
    const rename = (name: string) =>
      edit(profile, { mode: "metadata", title: name }, { longMeta: { name } });
    await create("character_lin", "character", { name: "林晚", type_id: "protagonist" });
    await rename("林早");
    expect(await read(profile)).toMatch(/^林早 · 核心档案（.*\nname: 林早/);
    // The failed attempt isn't counted as a change made, so 林早 has been used once so far.
    expect(await rename("林早")).toBe("无需修改：人物信息和类型归属未变化。");
    expect(proposals).toHaveLength(2);
    for (const name of ["林晚", "林早", "林晚"]) {
      expect(await rename(name)).toMatch(/^已形成待审提案/);
    }
    // The third use of 林早, after the first rename and the one in the loop, is refused, although
    // the name at this moment is 林晚.
    expect(await rename("林早")).toMatch(/^无需修改：本轮已经做过这项修改/);
  });
});

test("a material is read against the revision that the model last saw", async () => {
  const runtimeId = "material:lib:sea";
  const { call, port } = await openWork("short");
  // Echoes the revision it was asked about as the content, so the test can see what the gateway
  // sent, and reports a newer one.
  port.queryLinkedMaterials = async (_, __, { expectedRevision = "" }) => ({
    content: expectedRevision,
    complete: true,
    itemCount: 1,
    diagnostics: [],
    entryRevisions: [{ runtimeId, revision: "second" }],
  });
  const query = { tool: "query_linked_material_entries", mode: "read", query: null, runtimeId };
  // The calls run one after the other. The first sends the revision from the run's options, and
  // its answer replaces that with the one the second sends.
  expect([await call(query), await call(query)]).toEqual(["first", "second"]);
});
