/*
 * Drives whole apps with a scripted model server and a disk held in memory, to check what deciding
 * on an agent's proposal does to the editor, the stored file and the proposal's card. Most tests
 * follow one path: start from two saved chapters, queue the model's replies, send a prompt, then
 * approve, reject, retry or discard by the proposal's index. Hooks that run before file operations
 * let a test type, fail or copy the disk at an exact step. A hook is replaced by an empty one
 * before the final flush wherever it would otherwise disturb it. The usual proof is that the shown
 * text and the stored text are equal.
 */
import { describe, expect, test } from "vitest";
import { isBlocked } from "@/application/busy-flags";
import { rewriteReviewBlocked } from "@/application/runs/rewrite-checks";
import type { MemoryDisk } from "@/platform/memory/files";
import {
  AgentApp,
  failDisk,
  hookedFiles,
  latch,
  overwrite,
  startAgentApp,
  toolCall,
} from "../../../tests/support/apps/agent";
import { chaptersWithLedger } from "../../../tests/support/apps/month";
import { followScript, runScript } from "../../../tests/support/models/scripted";

/**
 * In this mode even an edit waits for a decision. Prompts sent without it let edits be applied by
 * themselves, while deletes still wait.
 */
const REVIEW = { approvalMode: "request-approval" } as const;
const statuses = (app: AgentApp) => app.proposals.map(({ status }) => status);
const drawer = (app: AgentApp) => JSON.stringify(app.state.workspaceTrees);

/**
 * Joins the contents of all files below an entry. A string is a file's text, and a map is a folder
 * whose values are walked in turn, so a search finds a text in whichever file it ended up.
 */
function textsIn(entry: string | MemoryDisk["root"]): string {
  return typeof entry === "string" ? entry : [...entry.values()].map(textsIn).join("\n");
}

describe.each(["short", "long"] as const)("in a %s work", (work) => {
  /** Two chapters with text, of which the first is open. */
  async function twoChapters() {
    const { hooks, device } = hookedFiles();
    const app = await startAgentApp({ work, device });
    // Only the long work needs a second chapter made for it. The new conversation afterwards keeps
    // that creation out of the proposals, whose whole list of statuses the tests compare.
    if (work === "long") {
      app.server.reply(await createChapter(app, "第二章"), "好。");
      await app.state.sendPrompt("加一章");
      await app.state.startNewConversation();
    }
    const [first, second] = [await app.chapter(0), await app.chapter(1)];
    // The second chapter is visited first, so that the loop ends with the first one open.
    for (const { selection } of [second, first]) {
      await app.state.selectWorkspaceDocument(selection);
      app.state.updateDocument("旧文。");
    }
    await app.state.flushPending();
    return { app: await app.restart(), first, second, hooks };
  }

  // The two kinds of work build a chapter from different items. In a long work the card must name
  // a volume, which is taken from the first chapter that exists.
  async function createChapter(app: AgentApp, title: string) {
    if (work === "short") return toolCall("create", { kind: "draft_section", meta: { title } });
    const structure = await app.state.loadWorkspaceLongStructure(app.open.projectId);
    const volume_id = structure.status === "done" && structure.value.chapterCards[0]?.volumeId;
    return toolCall("create", { kind: "chapter_card", meta: { title, volume_id } });
  }

  // Passes on the chapter's target without its `document` field, which is not an argument of the
  // delete call.
  const remove = ({
    target: { document: _, ...target },
  }: Awaited<ReturnType<AgentApp["chapter"]>>) => toolCall("delete", target);

  /** Starts a run that goes on until it is let go. */
  async function longRun(app: AgentApp) {
    const { opened, open } = latch();
    app.server.reply({ text: "还在想", holdUntil: opened });
    const run = app.state.sendPrompt("再想想");
    // Waits until the held reply is visible, so the run is surely under way when the caller goes
    // on. Calling the returned function releases the reply and gives the run's promise to await.
    await app.until(() => app.reply.content === "还在想");
    return () => {
      open();
      return run;
    };
  }

  test("an edit is applied by itself, a delete waits, and the next turn hears of both", async () => {
    const { app, first, second } = await twoChapters();
    const deletion = [toolCall("read", second.target), remove(second)];
    // Each entry answers one request, in this order: the reads, edit and delete, then "好。" to end
    // the first run. "知道了。" is left for the second prompt.
    app.server.reply(...overwrite(first, "新文。"), ...deletion, "好。", "知道了。");
    await app.state.sendPrompt("改吧");
    expect(statuses(app)).toEqual(["applied", "pending"]);
    expect(app.state).toMatchObject({ document: "新文。", saveState: "saved", lastError: null });
    expect(await app.storedText()).toBe("新文。");

    await app.state.rejectAgentProposal(app.reservation(1));
    await app.state.sendPrompt("继续");
    const told = JSON.stringify(app.server.requests.at(-1)?.body?.messages.at(-1));
    // The last message of the newest request has to report both results in the order of the
    // proposals: the edit as saved, then the delete as refused by the user.
    expect(told).toMatch(/：已保存.*：用户已拒绝/);
  });

  test("the editor follows an approval and its undo, wherever the run was started", async () => {
    const { app, second } = await twoChapters();
    app.server.reply(...overwrite(second, "新文。"), "好。");
    await app.state.sendPrompt("改吧", REVIEW);
    await app.state.selectWorkspaceDocument(second.selection);
    const approve = () => app.state.approveAgentProposal(app.reservation());
    // Both calls start before either is awaited. The first takes the proposal, and the second is
    // turned away without beginning.
    const outcomes = await Promise.all([approve(), approve()]);
    expect(outcomes.map(({ status }) => status)).toEqual(["done", "busy"]);
    await app.state.flushPending();
    expect([app.state.document, await app.storedText()]).toEqual(["新文。", "新文。"]);

    // An undo is refused while any run is going, even one that has nothing to do with the
    // proposal. The same call works once the run has ended.
    const finish = await longRun(app);
    expect(await app.state.discardAgentProposal(app.reservation())).toMatchObject({
      error: { message: "请等待当前生成结束后再撤销修改。" },
    });
    await finish();
    await app.state.discardAgentProposal(app.reservation());
    await app.state.flushPending();
    expect([app.state.document, await app.storedText()]).toEqual(["旧文。", "旧文。"]);
  });

  test("an older proposal that is approved during a run reaches the drawer at its end", async () => {
    const { app } = await twoChapters();
    app.server.reply(await createChapter(app, "尾声"), "好。");
    await app.state.sendPrompt("加一章", REVIEW);
    const finish = await longRun(app);
    await app.state.approveAgentProposal(app.reservation());
    await finish();
    expect(drawer(app)).toContain("尾声");
    // The refresh of the drawer must not disturb the run that was going on: its reply keeps its
    // text and ends as complete.
    expect(app.reply).toMatchObject({ status: "complete", content: "还在想" });
    expect(app.state.recoveryWarnings).toEqual([]);
  });

  test.each(["an edit", "a delete"])(
    "typing goes on during %s of another chapter",
    async (kind) => {
      const { app, second, hooks } = await twoChapters();
      let typed = app.state.document;
      // Types one more character before each file operation on a path that contains "proposal".
      // The check inside the hook fails if the editor refuses or loses even one of them.
      hooks.before = (_method, path) => {
        if (!path.includes("proposal")) return; // at every step of staging and applying
        typed += "字";
        app.state.updateDocument(typed);
        expect(app.state.document).toBe(typed);
      };
      const [read = "", edit = ""] = overwrite(second, "新文。");
      app.server.reply(read, kind === "an edit" ? edit : remove(second), "好。");
      await app.state.sendPrompt("改吧");
      // The delete is still pending when the run ends, so its applying steps, with the typing
      // hooked into them, happen only here.
      if (kind === "a delete") await app.state.approveAgentProposal(app.reservation());
      hooks.before = () => {};
      await app.state.flushPending();
      expect([statuses(app), app.state.lastError]).toEqual([["applied"], null]);
      expect([app.state.document, await app.storedText()]).toEqual([typed, typed]);
    },
  );

  test("text typed into the very paragraph makes a conflict, which can be confirmed or rejected", async () => {
    const { app, first } = await twoChapters();
    const [read = "", edit = ""] = overwrite(first, "新文。");
    app.server.reply(read, edit, "好。");
    const run = app.state.sendPrompt("改吧");
    // Waits until a decision on the proposal is queued or running, so that the typing below falls
    // between the agent's edit and its application.
    await app.until(({ agentProposalActionIds }) => agentProposalActionIds.length);
    app.state.updateDocument("旧文。我写的。");
    // Remembers a lock at any moment of the run, since a short one would be gone by the time the
    // run has ended.
    let wasLocked = false;
    app.store.subscribe((state) => {
      wasLocked ||= isBlocked(state, "typing");
    });
    await run;
    expect([statuses(app), wasLocked]).toEqual([["conflict"], false]);
    expect([app.state.document, await app.storedText()]).toEqual(Array(2).fill("旧文。我写的。"));

    app.state.updateDocument("旧文。我写的。还在写");
    // Confirming the conflict applies the agent's replacement and keeps the author's additions:
    // "旧文。我写的。还在写" becomes "新文。我写的。还在写".
    await app.state.retryAgentProposal(app.reservation());
    const both = "新文。我写的。还在写";
    expect([statuses(app), isBlocked(app.state, "typing")]).toEqual([["applied"], false]);
    expect([app.state.document, await app.storedText()]).toEqual([both, both]);

    app.server.reply(...overwrite(first, "再改。"), "好。");
    await app.state.sendPrompt("再改吧", REVIEW);
    app.state.updateDocument("我改的。");
    await app.state.approveAgentProposal(app.reservation(1));
    // A conflict still counts as an open review and blocks rewriting. Rejecting it lifts the block
    // and leaves the author's text as it is.
    expect([statuses(app)[1], rewriteReviewBlocked(app.state)]).toEqual(["conflict", true]);
    await app.state.rejectAgentProposal(app.reservation(1));
    expect([statuses(app)[1], rewriteReviewBlocked(app.state)]).toEqual(["rejected", false]);
    expect(await app.storedText()).toBe("我改的。");
  });

  test.each([
    ["of three prompts", [0, 1, 2]],
    ["of one run", [2, 0, 1]],
  ])("additions %s end in their order, accepted as %j", async (from, order) => {
    const { app, first } = await twoChapters();
    // In one run each edit builds on the one before, so the third adds 甲, 乙 and 丙. With separate
    // prompts each edit starts from the stored "旧文。" and adds only its own last word, so the third
    // adds just 丙.
    const edits = ["甲", "甲乙", "甲乙丙"].map((added) => {
      const paragraphs = from === "of one run" ? [...added] : [added.at(-1)];
      return overwrite(first, ["旧文。", ...paragraphs.map((word) => `${word}。`)].join("\n\n"));
    });
    if (from === "of one run") app.server.reply(...edits.flat(), "好。");
    else for (const edit of edits) app.server.reply(...edit, "好。");
    for (const _ of from === "of one run" ? [0] : edits) await app.state.sendPrompt("写", REVIEW);
    // In the one-run case the third card is accepted first, although its text already contains the
    // additions of the other two. The cards accepted after it must neither repeat a paragraph nor
    // change the order.
    for (const index of order) await app.state.approveAgentProposal(app.reservation(index));
    expect(statuses(app)).toEqual(["applied", "applied", "applied"]);
    expect(await app.storedText()).toBe("旧文。\n\n甲。\n\n乙。\n\n丙。");
  });

  test("a confirmed card is written at once, however the author types on in its paragraph", async () => {
    const { app, first, hooks } = await twoChapters();
    app.server.reply(...overwrite(first, "新文。"), "好。");
    await app.state.sendPrompt("改吧", REVIEW);
    app.state.updateDocument("旧文。我写的。");
    await app.state.approveAgentProposal(app.reservation());
    expect(statuses(app)).toEqual(["conflict"]);
    let typed = "";
    // Appends to what the editor shows now, not to a copy of its own, because the retry replaces
    // the document between two calls.
    const type = () => {
      typed += "字";
      app.state.updateDocument(`${app.state.document}字`);
    };
    type();
    // Types only while the open document is marked stale, which is when the new text is on its way
    // to the editor. The limit of 20 characters stops the typing, so the retry is not chased
    // forever.
    hooks.before = () => app.state.isOpenDocumentStale && typed.length < 20 && type();
    expect(await app.state.retryAgentProposal(app.reservation())).toMatchObject({ status: "done" });
    hooks.before = () => {};
    await app.state.flushPending();
    const both = `新文。我写的。${typed}`;
    expect([statuses(app), app.state.lastError]).toEqual([["applied"], null]);
    expect([app.state.document, await app.storedText()]).toEqual([both, both]);
  });

  test("text typed into another paragraph stays beside an automatic change", async () => {
    const { app, first } = await twoChapters();
    app.state.updateDocument("旧文。\n\n结尾。");
    await app.state.flushPending();
    const [read = "", edit = ""] = overwrite(first, "新文。\n\n结尾。");
    app.server.reply(read, edit, "好。");
    const run = app.state.sendPrompt("改吧");
    await app.until(({ agentProposalActionIds }) => agentProposalActionIds.length);
    // The agent changes the first paragraph and the author the last. Both changes fit together, so
    // there is no conflict: "新文。" comes from the one and "我写的。" from the other.
    app.state.updateDocument("旧文。\n\n结尾。我写的。");
    await run;
    await app.state.flushPending();
    const both = "新文。\n\n结尾。我写的。";
    expect([statuses(app)[0], app.state.document, await app.storedText()]).toEqual([
      "applied",
      both,
      both,
    ]);
  });

  test("what is typed at any moment of an automatic change of the open text stays, even after a kill", async () => {
    const { app, first, hooks } = await twoChapters();
    app.state.updateDocument("旧文。\n\n结尾。");
    await app.state.flushPending();
    const edits = overwrite(first, "新文。\n\n结尾。");
    const kills: { readonly typed: string; readonly disk: MemoryDisk }[] = [];
    let typed = "";
    // Typing starts once a decision is queued or running. While the open document is stale, each
    // step also keeps a copy of the disk, together with what had been typed by then.
    hooks.before = () => {
      if (app.state.agentProposalActionIds.length === 0) return;
      typed += "字";
      app.state.updateDocument(`${app.state.document}字`);
      if (app.state.isOpenDocumentStale) kills.push({ typed, disk: app.disk.afterPowerCut() });
    };
    app.server.reply(...edits, "好。");
    await app.state.sendPrompt("改吧");
    hooks.before = () => {};
    await app.state.flushPending();
    const both = `新文。\n\n结尾。${typed}`;
    expect([statuses(app), app.state.lastError]).toEqual([["applied"], null]);
    expect([app.state.document, await app.storedText()]).toEqual([both, both]);

    // Without this check the loop below could pass on an empty list and prove nothing.
    expect(kills.length).toBeGreaterThan(3);
    for (const { typed: before, disk } of kills) {
      // Starting an app on the copy lets it recover what it can. The search then covers the whole
      // disk, because the typed text may have been put aside rather than merged.
      await new AgentApp(app.server, disk, {}).start();
      expect(textsIn(disk.root)).toContain(`结尾。${before}`); // in its place or in a file of its own
    }
  });

  test("deleting the open chapter during a run locks it, and later decisions go on", async () => {
    const { app, first, second } = await twoChapters();
    await app.state.selectWorkspaceDocument(second.selection);
    const deletion = [toolCall("read", second.target), remove(second)];
    app.server.reply(...overwrite(first, "新文。"), ...deletion, "好。");
    await app.state.sendPrompt("改吧", REVIEW);
    const finish = await longRun(app);
    // The delete is decided first, although it was proposed second. The edit of the other chapter
    // must still be applied after the open one is gone.
    await app.state.approveAgentProposal(app.reservation(1));
    await app.state.approveAgentProposal(app.reservation(0));
    expect([statuses(app), isBlocked(app.state, "typing")]).toEqual([["applied", "applied"], true]);
    await finish();
    // Another text is opened only when the run ends, and that is what makes typing possible again.
    expect(app.open.documentId).not.toBe(second.selection.documentId);
    expect([isBlocked(app.state, "typing"), app.state.lastError]).toEqual([false, null]);
  });

  test("an automatic approval waits while the gate is held", async () => {
    const { app, first } = await twoChapters();
    app.server.reply(...overwrite(first, "新文。"), "好。");
    const run = app.state.sendPrompt("改吧");
    await app.until(() => app.reply.agentEvents);
    // Holds the gate by hand from the moment the reply shows agent events until it is complete.
    // The approval must wait for the gate rather than be dropped as busy, or the proposal would
    // stay pending.
    app.store.setState({ isSwitchingWorkspace: true });
    await app.until(() => app.reply.status === "complete");
    app.store.setState({ isSwitchingWorkspace: false });
    await run;
    expect(statuses(app)).toEqual(["applied"]);
  });

  test("a replaced text that can't be read again is not left in the editor", async () => {
    const { app, first, hooks } = await twoChapters();
    app.server.reply(...overwrite(first, "新文。"), "好。");
    await app.state.sendPrompt("改吧", REVIEW);
    // Reads fail only after the card has become "applied". The new text is then already stored,
    // and what fails is reading it back into the editor.
    hooks.before = (method) =>
      method === "readText" && statuses(app)[0] === "applied" && failDisk();
    await app.state.approveAgentProposal(app.reservation());
    expect([app.state.phase, app.state.lastError?.message]).toEqual([
      "error",
      "提案已保存，但工作区刷新失败，请重新打开作品查看最新内容。",
    ]);
    hooks.before = () => {};
    // Flushing must not write the old text, which the editor last held, over the new file. The
    // start that follows reads "新文。" from the disk and unlocks typing.
    await app.state.flushDocument();
    await app.state.initialize();
    expect([app.state.document, isBlocked(app.state, "typing")]).toEqual(["新文。", false]);
  });

  test("whichever write of an approval fails, editor, card and file agree afterwards", async () => {
    // Each round takes a fresh app and fails one move, the one numbered `step`. The loop ends with
    // the first round in which nothing failed: if an approval makes three moves, rounds 1 to 3
    // fail and round 4 runs through.
    for (let step = 1, hasFailed = true; hasFailed; step += 1) {
      const { app, first, hooks } = await twoChapters();
      app.server.reply(...overwrite(first, "新文。"), "好。");
      await app.state.sendPrompt("改吧", REVIEW);
      let moves = 0;
      hooks.before = (method) => method === "move" && ++moves === step && failDisk();
      await app.state.approveAgentProposal(app.reservation());
      hasFailed = moves >= step;
      hooks.before = () => {};

      const at = `write ${step}`;
      // Either result is allowed, but the text has to match it: the new text with an applied card,
      // the old text with any other status. Comparing with a restarted app shows that the card on
      // the disk says the same.
      const text = statuses(app)[0] === "applied" ? "新文。" : "旧文。";
      expect(statuses(app), at).toEqual(statuses(await app.restart()));
      expect([app.state.document, await app.storedText()], at).toEqual([text, text]);
      expect([isBlocked(app.state, "typing"), isBlocked(app.state, "rewrite")], at).toEqual([
        false,
        false,
      ]);
    }
  }, 60_000);

  test("an approval after typing writes the structure once", async () => {
    const { app, second, hooks } = await twoChapters();
    app.server.reply(...overwrite(second, "新文。"), "好。");
    app.state.updateDocument("旧文。又写了。");
    // Saves the typing before the recording of writes begins, so that only the writes of the run
    // and its approval are counted.
    await app.state.flushDocument();
    const written: string[] = [];
    // Files reach their final path by a move, so the targets of the moves show which files were
    // written and how often.
    hooks.before = (method, _from, to = "") => method === "move" && written.push(to);
    await app.state.sendPrompt("改吧");
    expect(statuses(app)).toEqual(["applied"]);
    const structure = work === "long" ? "long/index.json" : "quillmere.json";
    expect(written.filter((path) => path.endsWith(structure))).toHaveLength(1);
  });
});

test("the agent hears of a waiting proposal until its conversation is deleted", async () => {
  const app = await startAgentApp();
  app.server.reply(...overwrite(await app.chapter(0), "新文。"), "请审阅。");
  await app.state.sendPrompt("改", REVIEW);
  const { proposalId } = app.reservation();
  // Taken before the new conversation starts, because after that the state names another session
  // as the active one.
  const { activeSessionId } = app.state.conversation;
  async function nextRequest() {
    app.server.reply("好。");
    await app.state.sendPrompt("继续");
    return JSON.stringify(app.server.requests.at(-1)?.body?.messages?.at(-1));
  }

  await app.state.startNewConversation();
  // The proposal belongs to the earlier conversation, but the agent is told of it in the new one
  // too. Deleting the earlier conversation ends that.
  expect(await nextRequest()).toContain(proposalId);
  await app.state.deleteConversation(activeSessionId);
  expect(await nextRequest()).not.toContain(proposalId);
});

test("what is typed into a continuity file while the agent records the next chapters is kept", async () => {
  const app = await startAgentApp({ work: "long" });
  await openRecordedHandoff(app);

  const rethrow = followScript(app.server, chaptersWithLedger(3, 4).script);
  let typed = app.state.document;
  // Types every 5 milliseconds, without regard to what the run is doing. `typed` is read back from
  // the state after each change, so it also holds whatever the app itself put into the text.
  const typing = setInterval(() => {
    app.state.updateDocument(`${app.state.document}灯`);
    typed = app.state.document;
  }, 5);
  await app.state.sendPrompt("写吧", { approvalMode: "auto" });
  clearInterval(typing);
  rethrow();
  await app.state.flushPending();

  expect(app.state).toMatchObject({ document: typed, saveState: "saved", lastError: null });
  // Two characters in a row prove that the timer fired at least twice, so the run really was typed
  // over.
  expect(typed).toContain("灯灯");
  expect(await app.storedText()).toBe(typed);
});

test("a ledger record is undone although the author has changed a text that came with it", async () => {
  const app = await startAgentApp({ work: "long" });
  await openRecordedHandoff(app);
  // Changes the handoff text that was recorded together with the ledger. The undo has to succeed
  // all the same and leave this text alone.
  app.state.updateDocument("灯还亮着。");
  expect(await app.state.discardAgentProposal(app.reservation(-1))).toMatchObject({
    status: "done",
  });
  expect(app.proposals.at(-1)).toMatchObject({ kind: "continuity-commit", status: "applied" });
  expect(await app.storedText()).toBe("灯还亮着。");
});

/** Lets the agent record two chapters, and opens a text that came with them. */
async function openRecordedHandoff(app: AgentApp): Promise<void> {
  await runScript(app, "auto", chaptersWithLedger(2, 2).script);
  const { selection } = await app.chapter(1);
  // The handoff lies beside the chapter's body, so its selection is made from that of the body.
  // The id and the path both have to be changed, or they would name two different texts.
  const documentId = selection.documentId.replace(":body", ":handoff");
  const documentPath = selection.documentPath.replace("body.md", "handoff.md");
  await app.state.selectWorkspaceDocument({ ...selection, documentId, documentPath });
}
