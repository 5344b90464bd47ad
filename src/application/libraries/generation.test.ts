import { describe, expect, onTestFinished, test, vi } from "vitest";
import { rewriteReviewBlocked } from "@/application/runs/rewrite-checks";
import type { Platform } from "@/platform/platform";
import type { AgentApp } from "../../../tests/support/apps/agent";
import { failDisk, hookedFiles, latch, toolCall } from "../../../tests/support/apps/agent";
import {
  appendToEntry,
  openLibraryOf,
  startLibraryApp,
  storedLibrary,
} from "../../../tests/support/apps/library";
import { doneValue } from "../../../tests/support/apps/outcome";
import { required } from "../../../tests/support/required";
import { appStorageOn } from "../../../tests/support/storage/workspace";

const ASK = { approvalMode: "request-approval" } as const;
const AUTO = { approvalMode: "auto" } as const;

const replyOf = (app: AgentApp) => required(openLibraryOf(app).conversation.messages.at(-1));
const proposalOf = (app: AgentApp) => required(openLibraryOf(app).proposals.at(-1));

async function startWithProposal() {
  const started = await startLibraryApp();
  started.app.server.reply(...appendToEntry("又一句"), { thinking: "想想。", text: "请过目。" });
  doneValue(await started.app.state.sendLibraryPrompt(" 补一句 ", ASK));
  return { ...started, id: proposalOf(started.app).id };
}

describe("a proposal", () => {
  test("is accepted and undone in the editor, and the agent is told", async () => {
    const { app, entry, id } = await startWithProposal();
    expect(replyOf(app)).toMatchObject({
      status: "complete",
      content: "请过目。",
      proposalIds: [id],
    });
    expect(replyOf(app).processingSteps?.map(({ type }) => type)).toEqual([
      "tool",
      "tool",
      "thinking",
      "response",
    ]);
    expect((await storedLibrary(app, entry)).conversation).toEqual(openLibraryOf(app).conversation);
    expect(app.state).toMatchObject({
      libraryDraft: "旧文",
      activeRunId: null,
      libraryRunId: null,
      conversation: { messages: [] },
    });

    doneValue(await app.state.approveLibraryProposal(id));
    expect(app.state.libraryDraft).toContain("又一句");
    doneValue(await app.state.discardLibraryProposal(id));
    expect(app.state.libraryDraft).toBe("旧文");
    app.server.reply("好。");
    doneValue(await app.state.sendLibraryPrompt("再想想"));
    expect(JSON.stringify(app.server.requests.at(-1)?.body)).toContain("已撤销，已恢复修改前内容");
  });

  test("is named to the agent while it waits, and no more once it is decided", async () => {
    const { app, id } = await startWithProposal();
    const nextRequest = async () => {
      app.server.reply("好。");
      doneValue(await app.state.sendLibraryPrompt("再补一句", ASK));
      return String(app.server.requests.at(-1)?.body?.messages.at(-1)?.content);
    };
    expect(await nextRequest()).toMatch(/还在等用户决定.*\n- .*「雨夜」的正文追加变更/);
    doneValue(await app.state.approveLibraryProposal(id));
    expect(await nextRequest()).not.toContain("还在等用户决定");
  });

  test("is written beside what the author has typed since, saved or not", async () => {
    const { app, entry, id } = await startWithProposal();
    app.state.updateLibraryDocument("我的");
    doneValue(await app.state.approveLibraryProposal(id));
    expect((await storedLibrary(app, entry)).document.content).toBe("我的\n\n又一句");
    expect(app.state.libraryDraft).toBe("我的\n\n又一句");
  });

  test("follows an earlier one, though neither had been accepted when it was made", async () => {
    const { app, id } = await startWithProposal();
    app.server.reply(...appendToEntry("再一句"), "请过目。");
    doneValue(await app.state.sendLibraryPrompt("再补一句", ASK));
    const later = proposalOf(app).id;
    doneValue(await app.state.approveLibraryProposal(id));
    doneValue(await app.state.approveLibraryProposal(later));
    expect(app.state.libraryDraft).toBe("旧文\n\n又一句\n\n再一句");
  });

  test("comes back with its session, and blocks a rewrite until it is decided", async () => {
    const { app, entry, id } = await startWithProposal();
    const { activeSessionId: sessionId, messages } = openLibraryOf(app).conversation;
    doneValue(await app.state.newLibraryConversation());
    expect(openLibraryOf(app).proposals).toEqual([]);
    doneValue(await app.state.selectLibraryConversation(sessionId));
    expect(proposalOf(app).id).toBe(id);

    const edit = {
      target: { kind: "library", selection: entry },
      sessionId,
      messageId: required(messages[0]).id,
      originalContent: "补一句",
      content: "算了",
    } as const;
    expect((await app.state.rewriteLibraryPrompt(edit)).status).toBe("failed");
    doneValue(await app.state.rejectLibraryProposal(id));
    app.server.reply("好。");
    doneValue(await app.state.rewriteLibraryPrompt(edit));
    const stored = async () => (await storedLibrary(app, entry)).conversation;
    expect((await stored()).messages.map(({ content }) => content)).toEqual(["算了", "好。"]);

    doneValue(await app.state.deleteLibraryConversation(sessionId));
    expect(await stored()).toMatchObject({ messages: [], history: [] });
  });
});

test.each([ASK, AUTO])(
  "an agent corrects the entry that it has just created (%j)",
  async ({ approvalMode }) => {
    const { app } = await startLibraryApp();
    const place = { stage_id: "other", title: "灯塔", name: "灯塔", description: "写海时" };
    const correct = (original_text: string, new_text: string) =>
      toolCall("edit_material_entry", {
        name: "灯塔",
        mode: "replace_fragments",
        replacements: [{ original_text, new_text }],
      });
    app.server.reply(
      toolCall("create_material_entry", { ...place, body: "灯灭了。" }),
      correct("灭", "亮"),
      async () => {
        await app.until(() => openLibraryOf(app).proposals.length);
        if (approvalMode !== "auto") {
          doneValue(await app.state.approveLibraryProposal(proposalOf(app).id));
        }
        return correct("亮", "又亮");
      },
      "写好了。",
    );
    doneValue(await app.state.sendLibraryPrompt("加一条", { approvalMode }));
    for (const { id, status } of openLibraryOf(app).proposals) {
      if (status !== "accepted") doneValue(await app.state.approveLibraryProposal(id));
    }
    const lighthouses = openLibraryOf(app).context.entries.filter(({ title }) => title === "灯塔");
    expect(lighthouses).toMatchObject([{ content: expect.stringMatching(/\n灯又亮了。$/) }]);
  },
);

test("during a run the author can type and approve, but not undo or leave", async () => {
  const { app, overview } = await startLibraryApp();
  const end = latch();
  app.server.reply(...appendToEntry("又一句"), { text: "写到一半", holdUntil: end.opened });
  const sending = app.state.sendLibraryPrompt("补一句", ASK);
  await app.until(() => replyOf(app).content === "写到一半");
  doneValue(await app.state.approveLibraryProposal(proposalOf(app).id));
  expect((await app.state.discardLibraryProposal(proposalOf(app).id)).status).toBe("busy");
  expect((await app.state.openLibrary(overview)).status).toBe("busy");
  expect((await app.state.selectWorkspaceDocument(app.open)).status).toBe("busy");
  app.state.updateLibraryDocument("我的");

  app.state.stopLibraryRun();
  doneValue(await sending);
  expect(replyOf(app)).toMatchObject({ status: "cancelled", content: "写到一半" });
  expect(app.state).toMatchObject({ libraryDraft: "我的", librarySaveState: "saved" });
  end.open();
});

test.each([ASK, AUTO])(
  "an agent's changes are written beside what was typed since it has read (%j)",
  async (mode) => {
    const { app } = await startLibraryApp();
    const [read, edit] = appendToEntry("又一句");
    const [, editAgain] = appendToEntry("再一句");
    const typeFirst = () => {
      app.state.updateLibraryDocument("我的");
      return edit;
    };
    app.server.reply(read, typeFirst, editAgain, "写好了。");
    doneValue(await app.state.sendLibraryPrompt("补两句", mode));
    if (mode === ASK) doneValue(await app.state.approveLibraryProposal(proposalOf(app).id));
    expect(app.state.libraryDraft).toBe("我的\n\n又一句\n\n再一句");
  },
);

test("text typed while an approved change lands is saved beside it", async () => {
  const { hooks, device } = hookedFiles();
  const { app, entry } = await startLibraryApp({ device });
  hooks.before = (_, path) => {
    if (!path.includes("catalog-library-intent.json.") || app.state.libraryDraft !== "旧文") return;
    app.state.updateLibraryDocument("旧文，我的");
  };
  app.server.reply(...appendToEntry("又一句"), "写好了。");
  doneValue(await app.state.sendLibraryPrompt("补一句", AUTO));
  const text = "旧文，我的\n\n又一句";
  expect(app.state).toMatchObject({ libraryDraft: text, librarySaveState: "saved" });
  expect((await storedLibrary(app, entry)).document.content).toBe(text);
});

test.each(["writeText", "move"] as const)(
  "what is typed over a change is saved once, though the save fails half-way (%s)",
  async (failing) => {
    const { hooks, device } = hookedFiles();
    let platform: Platform | undefined;
    const { app, entry } = await startLibraryApp({
      device: (one) => {
        platform = device(one);
        return platform;
      },
    });
    const path = `catalog-projects/materials/素材/entries/${entry.entryId}.md`;
    await appStorageOn(required(platform)).files.backend.write(path, "旧文\n\n别处的");
    app.state.updateLibraryDocument("旧文，我");
    hooks.before = (method, from) =>
      method === failing && from.includes(`${entry.entryId}.md`) && failDisk();
    expect((await app.state.flushLibrary()).status).toBe("failed");
    hooks.before = () => {};
    app.state.updateLibraryDocument(app.state.libraryDraft.replace("我", "我的"));
    doneValue(await app.state.flushLibrary());
    const text = "旧文，我的\n\n别处的";
    expect(app.state.libraryDraft).toBe(text);
    expect((await storedLibrary(app, entry)).document.content).toBe(text);
  },
);

test("a text that has lost its end under the author's typing is made whole by the next save", async () => {
  let platform: Platform | undefined;
  const device = (one: Platform) => {
    platform = one;
    return one;
  };
  const { app, entry } = await startLibraryApp({ device });
  app.state.updateLibraryDocument("旧文。\n\n结尾。");
  doneValue(await app.state.flushLibrary());
  const path = `catalog-projects/materials/素材/entries/${entry.entryId}.md`;
  await appStorageOn(required(platform)).files.backend.write(path, "旧文。");
  app.state.updateLibraryDocument("旧文。\n\n结尾，我的。");
  doneValue(await app.state.flushLibrary());
  expect((await storedLibrary(app, entry)).document.content).toBe("旧文。\n\n结尾，我的。");
});

describe("when the disk fails", () => {
  async function startFailing(pattern: RegExp) {
    const { hooks, device } = hookedFiles();
    const started = await startLibraryApp({ device });
    const fail = () => {
      hooks.before = (method, path) => method === "writeText" && pattern.test(path) && failDisk();
    };
    const repair = () => {
      hooks.before = () => {};
    };
    return { ...started, fail, repair };
  }

  test("a prompt that was not saved is not sent; one that was answered counts as sent", async () => {
    const { app, entry, fail, repair } = await startFailing(/conversation/);
    fail();
    expect((await app.state.sendLibraryPrompt("整理")).status).toBe("failed");
    expect(openLibraryOf(app).conversation.messages).toEqual([]);
    expect(app.server.requests).toEqual([]);

    repair();
    app.server.reply(() => {
      fail();
      return "整理好了。";
    });
    doneValue(await app.state.sendLibraryPrompt("整理"));
    expect(app.state.libraryConversationSaveState).toBe("error");
    expect((await app.state.closeLibrary()).status).toBe("failed");
    repair();
    doneValue(await app.state.retryLibraryConversationSave());
    expect((await storedLibrary(app, entry)).conversation.messages.at(-1)?.content).toBe(
      "整理好了。",
    );
  });

  test("nothing is staged against a text that is not saved", async () => {
    const { app, fail } = await startFailing(/transactions/);
    const errors = new Set<string | undefined>();
    app.store.subscribe(({ lastError }) => errors.add(lastError?.message));
    const [read, edit] = appendToEntry("又一句");
    const typeAndEdit = () => {
      fail();
      app.state.updateLibraryDocument("我的");
      return edit;
    };
    app.server.reply(read, typeAndEdit, "写好了。");
    doneValue(await app.state.sendLibraryPrompt("补一句", AUTO));
    expect(errors).toContain("当前编辑未保存，智能体变更暂未进入审阅。");
    expect(openLibraryOf(app).proposals).toEqual([]);
    expect(app.state.libraryDraft).toBe("我的");
  });

  test("an agent hears that its change was refused, and can make it anew", async () => {
    const { app, fail, repair } = await startFailing(/transactions/);
    const [read, edit] = appendToEntry("又一句");
    const typeFirst = () => {
      fail();
      app.state.updateLibraryDocument("我的");
      return edit;
    };
    const readOnceRefused = async () => {
      await app.until(({ lastError }) => lastError?.message.includes("暂未进入审阅"));
      repair();
      return read;
    };
    app.server.reply(read, typeFirst, readOnceRefused, edit, "写好了。");
    doneValue(await app.state.sendLibraryPrompt("补一句", AUTO));
    expect(app.toolResults()[2]).toMatch(/^【修改没有成功】\n.*暂未进入审阅/s);
    expect(app.state.libraryDraft).toBe("我的\n\n又一句");
  });

  test("a new entry that could not be staged can be created again", async () => {
    const { app, fail, repair } = await startFailing(/transactions/);
    const place = { stage_id: "other", title: "灯塔", name: "灯塔", description: "写海时" };
    const create = toolCall("create_material_entry", place);
    const typeAndCreate = () => {
      fail();
      app.state.updateLibraryDocument("我的");
      return create;
    };
    const createAgain = async () => {
      await app.until(({ lastError }) => lastError?.message.includes("暂未进入审阅"));
      repair();
      return create;
    };
    app.server.reply(typeAndCreate, createAgain, "写好了。");
    doneValue(await app.state.sendLibraryPrompt("加一条", ASK));
    expect(app.toolResults()[1]).toMatch(/^【修改没有成功】\n- 《灯塔》.*\n已生成创建素材条目/s);
    expect(openLibraryOf(app).proposals).toHaveLength(1);
  });
});

test("a retry takes back the text of the failed attempt, and of that one only", async () => {
  const { app, entry } = await startLibraryApp();
  const [read] = appendToEntry("");
  app.server.reply({ ...read, text: "先看看。" }, { text: "半句", cut: "drop" }, "看完了。");
  doneValue(await app.state.sendLibraryPrompt("看看"));
  const { messages } = (await storedLibrary(app, entry)).conversation;
  expect(messages.at(-1)).toMatchObject({ status: "complete", content: "看完了。" });
  expect(JSON.stringify(messages)).toContain("先看看。");
  expect(JSON.stringify(messages)).not.toContain("半句");
});

describe("a long conversation", () => {
  async function startWithLongChat() {
    const diagnostics = vi.spyOn(console, "warn").mockImplementation(() => {});
    onTestFinished(() => diagnostics.mockRestore());
    const { hooks, device } = hookedFiles();
    const model = { contextWindow: 80_000, maxTokens: 8000 };
    const { app, entry } = await startLibraryApp({ device, model });
    for (const prompt of ["只收雨景", "再整理"]) {
      app.server.reply({ text: "雨".repeat(28_000), chunkSize: 8000 });
      doneValue(await app.state.sendLibraryPrompt(prompt));
    }
    return { app, entry, hooks };
  }

  test("is summarised, and the summary is saved before the run's first request", async () => {
    const { app, entry } = await startWithLongChat();
    const atRequest = new Promise<Awaited<ReturnType<typeof storedLibrary>>>((resolve) => {
      app.server.reply("前一半", "作者要雨景。", () => {
        resolve(storedLibrary(app, entry));
        return "好的";
      });
    });
    doneValue(await app.state.sendLibraryPrompt("继续"));
    const { messages } = (await atRequest).conversation;
    expect(messages.at(-1)?.contextCompactions).toMatchObject([{ status: "completed" }]);
    app.server.reply("好的");
    doneValue(await app.state.sendLibraryPrompt("接着"));
    const request = JSON.stringify(app.server.requests.at(-1)?.body?.messages);
    expect(request).toContain("作者要雨景。");
    expect(request).not.toContain("只收雨景");
  });

  test("whose summary can't be saved ends its run, and the next run starts", async () => {
    const { app, hooks } = await startWithLongChat();
    app.server.reply("前一半", () => {
      hooks.before = (method) => method === "writeText" && failDisk();
      return "作者要雨景。";
    });
    doneValue(await app.state.sendLibraryPrompt("继续"));
    expect(replyOf(app).error?.message).toContain("上下文检查点未能保存");
    hooks.before = () => {};
    app.server.reply("好的");
    doneValue(await app.state.sendLibraryPrompt("继续"));
    expect(replyOf(app)).toMatchObject({ status: "complete", content: "好的" });
  });
});

test("a failed request ends its reply with the error, and a missing key sends nothing", async () => {
  const { app } = await startLibraryApp();
  app.server.reply({ status: 401 });
  doneValue(await app.state.sendLibraryPrompt("整理"));
  expect(replyOf(app)).toMatchObject({ status: "error", error: required(app.state.lastError) });
  app.store.setState({ credentialConfiguredByModelId: {} });
  expect(await app.state.sendLibraryPrompt("整理")).toMatchObject({
    error: { message: "请先配置可用模型和 API Key。" },
  });
});

/** A work whose chat has delegated a change, which waits for the author. */
async function startWithDelegatedChange() {
  const { app: first, entry } = await startLibraryApp();
  const { domain, libraryId } = entry;
  const { projectId } = first.open;
  doneValue(await first.state.closeLibrary());
  doneValue(await first.state.loadAgentResourceState(projectId));
  const bindings = [{ domain, kind: "other", libraryId }] as const;
  doneValue(
    await first.state.saveAgentResourceBindings({ projectId, expectedRevision: 0, bindings }),
  );
  const task = { subagent_id: "builtin:material-manager", library_id: libraryId, task: "记下来" };
  first.server.reply(
    toolCall("spawn_subagent", { tasks: [task] }),
    ...appendToEntry("又一句"),
    "记下了。",
    "办完了。",
  );
  doneValue(await first.state.sendPrompt("记下来", ASK));
  const reference = required(first.reply.libraryProposalRefs?.[0]);
  expect(first.state.delegatedLibraryProposals[reference.id]?.status).toBe("pending");
  return { first, entry, reference };
}

test("a deleted library's delegated change raises no error, and blocks no message edit", async () => {
  const { first, entry, reference } = await startWithDelegatedChange();
  doneValue(await first.state.openLibrary({ ...entry, entryId: null }));
  // The work's chat loads its proposals as soon as it is back on screen.
  const loaded = first
    .until(() => first.state.libraryWorkspace === null)
    .then(() => first.state.loadDelegatedLibraryProposals([reference]));
  doneValue(await first.state.manageLibrary({ kind: "delete-library" }));
  await loaded;
  expect(first.state.lastError).toBeNull();
  expect(rewriteReviewBlocked(first.state)).toBe(false);

  const app = await first.restart();
  await app.state.loadDelegatedLibraryProposals([reference]);
  expect(app.state.lastError).toBeNull();
  expect(rewriteReviewBlocked(app.state)).toBe(false);
});

test("a delegated change is loaded after a restart and decided in the work's chat", async () => {
  const { first, entry, reference } = await startWithDelegatedChange();
  const app = await first.restart();
  expect((await app.state.decideDelegatedLibraryProposal(reference, "approve")).status).toBe(
    "busy",
  );
  await app.state.loadDelegatedLibraryProposals([reference, { ...reference, id: "unknown" }]);
  expect(rewriteReviewBlocked(app.state)).toBe(true);
  doneValue(await app.state.openLibrary(entry));
  app.state.updateLibraryDocument("改过的旧文");
  doneValue(await app.state.closeLibrary());
  doneValue(await app.state.decideDelegatedLibraryProposal(reference, "approve"));
  expect(rewriteReviewBlocked(app.state)).toBe(false);
  expect((await storedLibrary(app, entry)).document.content).toBe("改过的旧文\n\n又一句");
  doneValue(await app.state.decideDelegatedLibraryProposal(reference, "discard"));
  expect((await storedLibrary(app, entry)).document.content).toBe("改过的旧文");
  expect(app.state.delegatedLibraryLoadingIds).toEqual([]);
});

test("the writing agent is told what the author has decided on a delegated change", async () => {
  const { first: app, reference } = await startWithDelegatedChange();
  doneValue(await app.state.decideDelegatedLibraryProposal(reference, "reject"));
  app.server.reply("好。");
  doneValue(await app.state.sendPrompt("继续"));
  expect(JSON.stringify(app.server.requests.at(-1)?.body?.messages.at(-1))).toContain(
    "《雨夜》（已生成素材条目「雨夜」的正文追加变更）：用户已拒绝，未写入",
  );
});
