/*
 * Runs scripted models against the writing agent and checks what the model is told as well as what
 * reaches the document and the storage. A script is a generator: each yield makes a tool call and
 * evaluates to the text that the model gets back. toolsFor lets one script serve all three kinds
 * of work. After the tests shared by these kinds come a rule for scripts, a new novel taken up to
 * its continuity commit, and a novel of 3,000 chapters.
 */
import { describe, expect, test } from "vitest";
import type { AgentApprovalMode } from "@/domain/agent/run-request";
import type { WorkspaceType } from "@/domain/core/workspace-records";
import { memoryPlatform } from "@/platform/memory/platform";
import { AgentApp, startAgentApp } from "../../../tests/support/apps/agent";
import {
  create,
  found,
  type ModelSteps,
  rewrite,
  runScript,
  type ScriptedCall,
  submit,
} from "../../../tests/support/models/scripted";
import { generatedChapterText, generatedNovel } from "../../../tests/support/works/novel";
import { writeOpenNovel } from "../../../tests/support/works/open-novel";

const WORKS = ["short", "script", "long"] as const;
const MODES = ["request-approval", "auto"] as const;

const WEATHER = {
  id: "sky",
  question: "天气？",
  options: [
    { id: "sun", label: "晴" },
    { id: "rain", label: "雨" },
  ],
};

/** The same steps in the words of each kind of work. */
function toolsFor(work: WorkspaceType, context: string) {
  // A novel names its documents by id alone and keeps a chapter's text apart from its card; the
  // other kinds need draft_section with the id.
  const isNovel = work === "long";
  const whole = (id: string) => (isNovel ? { id } : { kind: "draft_section", id });
  const body = (id: string) => ({ ...whole(id), document: "body" });
  const openId = found(context, isNovel ? /当前章卡: (\w+)/ : /section_id=(\w+)/);
  // A novel takes two calls, because create makes the card and edit then writes the body; the
  // other kinds pass the content to create. Both calls carry the same callId if one is given. The
  // new id is the generator's return value, so callers use yield*.
  function* add(title: string, content: string, callId?: string): ModelSteps<string> {
    const args = isNovel
      ? { kind: "chapter_card", meta: { title, volume_id: found(context, /\((volume_\w+)\)/) } }
      : { kind: "draft_section", meta: { title }, content };
    const id = found(yield ["create", args, callId], /id=(\w+)/);
    if (isNovel) yield ["edit", { ...body(id), content }, callId];
    return id;
  }
  return { whole, body, openId, open: body(openId), add };
}

function replacing(original_text: string, new_text: string) {
  return { replacements: [{ original_text, new_text }] };
}

async function appWithText(work: WorkspaceType, text: string): Promise<AgentApp> {
  const app = await startAgentApp({ work });
  app.state.updateDocument(text);
  return app;
}

const statuses = (app: AgentApp) => app.proposals.map(({ status }) => status);

async function approvePending(app: AgentApp): Promise<void> {
  // The index doubles as the argument of reservation, so proposals are approved in their listed
  // order. Those no longer pending are passed over, which makes this do nothing after a run whose
  // changes were all applied.
  for (const [at, status] of statuses(app).entries()) {
    if (status !== "pending") continue;
    expect(await app.state.approveAgentProposal(app.reservation(at))).toEqual({ status: "done" });
  }
}

describe.each(WORKS)("in a %s work", (work) => {
  test.each(MODES)("the agent reads, asks, edits, creates and deletes (%s)", async (mode) => {
    const app = await appWithText(work, "天很晴。他推开门。");
    await runScript(app, mode, function* (context) {
      const { open, body, add } = toolsFor(work, context);
      expect(yield ["read", open]).toContain("天很晴。他推开门。");
      expect(yield ["ask_user_question", { questions: [WEATHER] }]).toContain('"rain"');
      const edited = yield ["edit", { ...open, ...replacing("天很晴", "下雨了") }];
      // The whole text after the edit, 下雨了。他推开门。, has 9 characters with its punctuation.
      expect(edited).toContain("（本次提案）：9 字");
      expect(edited.includes("已提交自动保存")).toBe(mode === "auto");
      // This edit builds on the one before, which is still unapproved in request-approval mode, so
      // the run has to see its own staged text.
      yield ["edit", { ...open, ...replacing("下雨了。", "下雨了。天黑了。") }];
      expect(yield ["read", open]).toContain("下雨了。天黑了。他推开门。");
      const id = yield* add("尾声", "灯灭了。");
      expect(yield ["read", body(id)]).toContain("灯灭了。");
    });
    expect(new Set(statuses(app))).toEqual(new Set([mode === "auto" ? "applied" : "pending"]));
    // The storage keeps the old text until the approval, although the reads in the run have shown
    // the new one.
    if (mode !== "auto") expect(await app.storedText()).toBe("天很晴。他推开门。");
    await approvePending(app);
    const added = await app.chapter(-1);
    expect(app.state.document).toBe("下雨了。天黑了。他推开门。");
    expect(await app.storedText()).toBe(app.state.document);

    // A delete waits for the author in either mode: the first is rejected, the second accepted.
    for (const decision of ["rejectAgentProposal", "approveAgentProposal"] as const) {
      await runScript(app, mode, function* (context) {
        const isFirst = decision === "rejectAgentProposal";
        // The report covers the round before. The first delete therefore sees 尾声 as saved, and the
        // second sees the rejection and nothing saved.
        const report = found(context, /【上一轮修改的处理结果】([\s\S]*)/);
        expect(report).toMatch(isFirst ? /尾声.*：已保存/ : /：用户已拒绝，未写入/);
        expect(report.includes("：已保存")).toBe(isFirst);
        const id = found(context, /尾声」? ?\((\w+)\)/);
        expect(yield ["delete", toolsFor(work, context).whole(id)]).not.toContain("自动保存");
      });
      expect(statuses(app).at(-1)).toBe("pending");
      expect(await app.storedText(added.selection)).toBe("灯灭了。");
      expect(await app.state[decision](app.reservation(-1))).toEqual({ status: "done" });
    }
    await runScript(await app.restart(), mode, function* (context) {
      expect(context).toMatch(/删除.*：已保存/);
      expect(context).not.toContain(`(${added.target.id})`);
      expect(yield ["read", toolsFor(work, context).open]).toContain("天黑了");
    });
  });

  test("each refusal tells the model what to do instead, and stages nothing", async () => {
    const app = await appWithText(work, "雨。雨。风。");
    await runScript(app, "auto", function* (context) {
      const { open, openId, whole } = toolsFor(work, context);
      const edit = (args: object): ScriptedCall => ["edit", { ...open, ...args }];
      // The order matters. The first two edits come before the read and are refused for that, even
      // with allow_overwrite_existing. After the read the later edits get as far as their own
      // refusals: 雨。 occurs twice and is ambiguous, while 雷 does not occur at all.
      const steps: readonly (readonly [ScriptedCall, string | RegExp])[] = [
        [edit(replacing("风", "雪")), "未修改：请先用 read 完整读取「"],
        [edit({ content: "雪。", allow_overwrite_existing: true }), "请先用 read 完整读取"],
        [["read", open], "雨。雨。风。"],
        [edit(replacing("雨。", "雪。")), "原文片段出现多次，请提供更长且唯一的上下文：雨。"],
        [edit(replacing("雷", "雪")), "没有找到原文片段：雷"],
        [edit({ content: "雪。" }), "allow_overwrite_existing=true"],
        [edit({}), /content、replacements 或 meta/],
        [edit({ replacements: [{ original_text: "风" }] }), "new_text"],
        [edit({ text: "雪。" }), "text"],
        [["read", whole(openId)], /必须指定 document/],
        [["read", { ...open, document: "正文" }], /body.*character_state/],
        [["create", {}], "请按工具说明重新发起一次参数完整的 create 调用"],
        [["write", open], "write not found"],
      ];
      for (const [call, advice] of steps) expect(yield call).toMatch(advice);
    });
    expect([app.proposals, await app.storedText()]).toEqual([[], "雨。雨。风。"]);
  });

  test("while the author writes on, the agent can still replace sentences", async () => {
    const app = await appWithText(work, "天很晴。\n\n他推开门。");
    await runScript(app, "auto", function* (context) {
      const { open } = toolsFor(work, context);
      yield ["read", open];
      for (const [from, to] of [
        ["天很晴", "下雨了"],
        ["推开", "关上"],
      ] as const) {
        // The author adds a paragraph before each edit, so the text is no longer the one the model
        // has read. The replaced sentences themselves are untouched, and the result holds both
        // replacements and both added paragraphs.
        app.state.updateDocument(`${app.state.document}\n\n灯亮着。`);
        expect(yield ["edit", { ...open, ...replacing(from, to) }]).toContain("已提交自动保存");
      }
    });
    expect(app.state.document).toBe("下雨了。\n\n他关上门。\n\n灯亮着。\n\n灯亮着。");
    expect(new Set(statuses(app))).toEqual(new Set(["applied"]));
  });

  test("a repeated change is made once, and the author still gets a sentence twice", async () => {
    const app = await appWithText(work, "天很晴。他推开门。");
    await runScript(app, "auto", function* (context) {
      const { open } = toolsFor(work, context);
      // The new text contains the original, so simply applying it again would find a match and add
      // a second 灯亮着。 The repeat below is recognised although its summary differs.
      const addition = { ...open, ...replacing("他推开门。", "他推开门。灯亮着。") };
      yield ["read", open];
      expect(yield ["edit", addition]).toContain("已提交自动保存");
      const again = yield ["edit", { ...addition, summary: "再试一次" }];
      expect(again).toMatch(/^无需修改：本轮已经做过这项修改/);
      // This is a different replacement, so it goes through and the sentence stands twice, as
      // asked.
      yield ["edit", { ...open, ...replacing("灯亮着。", "灯亮着。灯亮着。") }];
    });
    expect(await app.storedText()).toBe("天很晴。他推开门。灯亮着。灯亮着。");
  });

  test("the run hears of an automatic save that the author's typing has stopped, once", async () => {
    const app = await appWithText(work, "天很晴。他推开门。");
    const results = await runScript(app, "auto", function* (context) {
      const { open } = toolsFor(work, context);
      yield ["read", open];
      // The author turns 晴 into 冷 after the read, so the sentence that the edit wants to replace
      // is gone from the document.
      app.state.updateDocument("天很冷。他推开门。");
      yield ["edit", { ...open, ...replacing("天很晴", "下雨了") }];
      // The failed save is reported in front of some later result, so the script reads on until it
      // appears. If it does not come within 100 reads, the count below is 0 and the test fails.
      for (let n = 0; n < 100; n += 1) {
        const read = yield ["read", open];
        if (/^【自动保存没有成功】\n- .+：版本冲突，未写入[\s\S]+天很冷。他推开门。$/.test(read))
          return;
      }
    });
    expect(results.filter((text) => text.includes("自动保存没有成功"))).toHaveLength(1);
    expect([statuses(app), await app.storedText()]).toEqual([["conflict"], "天很冷。他推开门。"]);
  });

  test.each([
    ["repeated", "call_0"],
    ["overlong", `call_${"x".repeat(600)}`],
  ])("%s call ids lose no change and no question", async (_, callId) => {
    const app = await appWithText(work, "一。二。");
    const results = await runScript(app, "auto", function* (context) {
      const { open, add } = toolsFor(work, context);
      yield ["read", open, callId];
      // Destructuring a string gives its characters, so 一甲 becomes from 一 and to 甲. Each round
      // asks a question, edits the open text and adds a chapter, all under the same call id; a
      // result mistaken for an earlier one would lose a change.
      for (const [from, to] of ["一甲", "二乙"]) {
        yield ["ask_user_question", { questions: [WEATHER] }, callId];
        yield ["edit", { ...open, ...replacing(String(from), String(to)) }, callId];
        yield* add(`${to}章`, `${to}的故事。`, callId);
      }
    });
    expect(results.filter((result) => result.includes('"rain"'))).toHaveLength(2);
    const sent = app.server.requests.at(-1)?.body?.messages.find(({ role }) => role === "tool");
    expect(sent?.tool_call_id).toBe(callId);
    const texts = [await app.storedText()];
    for (const at of [-2, -1]) texts.push(await app.storedText((await app.chapter(at)).selection));
    expect(texts).toEqual(["甲。乙。", "甲的故事。", "乙的故事。"]);
    expect((await app.restart()).reply).toEqual(app.reply);
  });
});

test("a table gets into a script neither by an edit nor by a new episode", async () => {
  const app = await startAgentApp({ work: "script" });
  const table = "| 场 | 人 |\n| --- | --- |\n| 1 | 林晚 |";
  const scene = "1. 内景 旧书店 - 夜\n△ 林晚推门。";
  await runScript(app, "auto", function* (context) {
    const { open } = toolsFor("script", context);
    const episode = { kind: "draft_section", meta: { title: "第二集" }, content: table };
    expect(yield ["edit", { ...open, content: table }]).toBe("剧本正文不能包含 Markdown 表格。");
    expect(yield ["create", episode]).toBe("剧本正文不能包含 Markdown 表格。");
    yield ["edit", { ...open, content: scene }];
  });
  // The two refused calls stage nothing, so the single proposal is the scene.
  expect([statuses(app), await app.storedText()]).toEqual([["applied"], scene]);
});

describe("a new novel", () => {
  /** Every call is made as the system prompt describes it. */
  function* writeFirstVolume(context: string): ModelSteps {
    const category_id = found(context, /规则（category_id=(\w+)/);
    yield* create("worldbuilding_item", { category_id, title: "灯油" }, "灯油燃烧记忆。");
    yield* rewrite(category_id, "灯油：以记忆为代价。");
    const type_id = found(context, /主要配角（type_id=(\w+)/);
    const character_id = yield* create("character", { name: "林晚", type_id }, "守灯人。");
    yield* submit("edit", {
      id: character_id,
      document: "relationships",
      content: "欠师父一盏灯。",
    });
    yield* rewrite("character_overview", "林晚：守灯人。");
    yield* rewrite("book_line", "林晚找回记忆。");
    const volume_id = yield* create("volume", { title: "灯市" }, "林晚入城。");
    const primary_arc_id = yield* create("arc", { volume_id, title: "入城" }, "她被认了出来。");

    const chapter_card_ids: string[] = [];
    for (const title of ["雨", "灯", "门"]) {
      const id = yield* create("chapter_card", { volume_id, primary_arc_id, title }, "本章计划。");
      yield* submit("edit", { id, document: "body", content: `林晚看见了${title}。` });
      chapter_card_ids.push(id);
    }
    // The first chapter gets the planted beat. The third, called id from here on, gets the
    // documents that the commit asks for.
    const [first, , id] = chapter_card_ids;
    const thread = "## 核心问题\n灯是谁点的？\n## 隐藏真相\n她自己。\n## 预期读者效果\n心疼。";
    const foreshadowing_id = yield* create("foreshadowing", { title: "旧灯" }, thread);
    const beat = { foreshadowing_id, type: "plant", chapter_card_id: first };
    const beat_id = yield* create("foreshadowing_beat", beat, "雨里有一盏灯。");

    for (const chapterId of chapter_card_ids) {
      expect(yield ["read", { id: chapterId, document: "body" }]).toContain("林晚看见了");
    }
    // The evidence is the exact body of the first chapter, where the beat is planted: 林晚看见了
    // followed by its title 雨.
    const decision = { foreshadowing_id, beat_id, status: "committed", evidence: "林晚看见了雨。" };
    const commit = {
      chapter_card_ids,
      summary: "前三章",
      foreshadowing_touchpoint_decisions: [decision],
    };
    // The commit is proposed three times. Here it is refused because character_state is empty,
    // later because 林晚 has no history, and only the last proposal is submitted.
    expect(yield ["propose_continuity_commit", commit]).toMatch(/character_state.*尚为空/);
    for (const document of ["character_state", "handoff", "foreshadowing_changes"]) {
      yield* submit("edit", { id, document, content: "林晚站在门前。" });
    }
    const history = { id: character_id, document: "history", chapter_id: id };
    // A continuity document that has not been created can be neither read nor edited; both answers
    // name the create call that makes it.
    expect(yield ["read", { id, document: "world_reveals" }]).toContain(
      "create（kind=continuity_world_reveals",
    );
    expect(yield ["edit", { ...history, content: "她入了城。" }]).toContain(
      "create（kind=continuity_character",
    );
    yield* create("continuity_world_reveals", { chapter_card_id: id }, "灯油的代价。");
    // This creates the record of 林晚 with only current_state filled. The next refusal names the
    // empty history, which can be edited from now on.
    const state = { chapter_card_id: id, character_id, document: "current_state" };
    yield* create("continuity_character", state, "在门前，带着灯。");
    expect(yield ["propose_continuity_commit", commit]).toMatch(/林晚 · 历史轨迹 尚为空/);
    yield* submit("edit", { ...history, content: "她入了城。" });
    yield* submit("propose_continuity_commit", commit);
  }

  test.each<AgentApprovalMode>(MODES)("gets three chapters and their commit (%s)", async (mode) => {
    const app = await startAgentApp({ work: "long" });
    await runScript(app, mode, writeFirstVolume);
    await approvePending(app);
    expect([new Set(statuses(app)), app.state.lastError]).toEqual([new Set(["applied"]), null]);

    await runScript(await app.restart(), mode, function* (context) {
      // The script gave text to all three chapters that it created, so the blank one is a card
      // that was there before.
      expect(context).toContain("正文进度：已写 3 章，空白 1 章。\n连续性记录：3 章");
      const read = (pattern: RegExp, document?: string): ScriptedCall => [
        "read",
        { id: found(context, pattern), document },
      ];
      expect(yield read(/灯油（item_id=(\w+)/)).toContain("灯油燃烧记忆。");
      expect(yield read(/林晚（id=(\w+)/, "current_state")).toContain("在门前，带着灯。");
      // The script recorded no state for 主角, so the answer points to list instead.
      expect(yield read(/主角（id=(\w+)/, "current_state")).toContain("list（stage=continuity");
      expect(yield read(/「灯」\((\w+)\)/, "body")).toContain("林晚看见了灯。");
      // The list for the first chapter shows its committed record and the planted beat, and gives
      // the id through which the hidden truth is read back.
      const scope_id = found(context, /「雨」\((\w+)\)/);
      const listed = yield ["list", { stage: "continuity", scope_id }];
      expect(listed).toMatch(/连续记录 已提交[\s\S]*旧灯.*埋设；已记录/);
      expect(yield ["read", { id: found(listed, /伏笔线：(\w+)/) }]).toContain("她自己。");
    });
  });
});

test("a run in the novel of 3,000 chapters is shown those around the open one, and edits it", async () => {
  const setUp = await startAgentApp({ work: null });
  const documentId = "file_chapter_2900:body";
  const text = generatedChapterText(2900);
  const novel = generatedNovel({ recorded: 2890 });
  // The novel is written straight to the files through a separate platform, and the tested app
  // starts only afterwards, so it finds the chapters in its storage.
  const disk = setUp.disk.afterPowerCut();
  const device = memoryPlatform({ disk });
  await device.claimWorkspace();
  await writeOpenNovel(device.files, { novel, documentId, texts: { [documentId]: text } });
  const app = await new AgentApp(setUp.server, disk.afterPowerCut(), {}).start();

  await runScript(app, "auto", function* (context) {
    // The model is shown the 14 cards from 2897 to 2910, three before the open chapter and ten
    // after it. The bound on the length keeps the context from growing with the novel.
    expect(context).toContain("围绕当前章展示第 2897-2910 张");
    expect(context.length).toBeLessThan(30_000);
    const { open } = toolsFor("long", context);
    expect(yield ["read", open]).toContain(text);
    expect(yield ["edit", { ...open, ...replacing("# 第 2900 章", "# 灯灭") }]).toMatch(/^已提交/);
  });
  expect(app.proposals).toMatchObject([{ status: "applied", statusMessage: null }]);
  expect(await app.storedText()).toBe(text.replace("# 第 2900 章", "# 灯灭"));
}, 60_000);
