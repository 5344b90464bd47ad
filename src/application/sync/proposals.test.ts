import { describe, expect, onTestFinished, test } from "vitest";
import { projectAgentProposals } from "@/domain/proposals/state";
import { toolCall } from "../../../tests/support/apps/agent";
import { doneValue } from "../../../tests/support/apps/outcome";
import { modelConfig } from "../../../tests/support/models/configs";
import { startModelServer } from "../../../tests/support/models/server";
import { required } from "../../../tests/support/required";
import { trustingFetch } from "../../../tests/support/servers/trusting-fetch";
import { SyncApp, startSyncApps } from "../../../tests/support/sync/apps";

const WORKS = {
  short: { kind: "draft_section", text: { kind: "character_overview", id: "character_design" } },
  long: { kind: "volume", text: { id: "book_line" } },
};

describe.each(["short", "long"] as const)("in a %s work on two devices", (work) => {
  const { kind, text } = WORKS[work];
  const create = (title: string) => [toolCall("create", { kind, meta: { title } })];
  const write = (content: string) => [
    toolCall("read", text),
    toolCall("edit", { ...text, content, allow_overwrite_existing: true }),
  ];

  async function twoDevices() {
    const model = await startModelServer();
    onTestFinished(() => model.close());
    const { server, a: first, b: second } = await startSyncApps();
    await first.write(work, "雨夜", "");
    await first.sync();
    await second.sync();
    async function withModel({ device }: SyncApp) {
      const app = await new SyncApp(server, device.restarted(), {
        fetch: (url, request) => (url.startsWith("https:") ? trustingFetch : fetch)(url, request),
      }).start();
      const config = modelConfig("model", { baseUrl: model.baseUrl });
      doneValue(await app.state.saveModel(config, "key"));
      return app;
    }
    const [a, b] = [await withModel(first), await withModel(second)];
    return {
      a,
      async propose(calls: ReturnType<typeof write>) {
        model.reply(...calls, "请审阅。");
        await a.state.sendPrompt("写", { approvalMode: "request-approval" });
      },
      async receiveFromOther(calls: ReturnType<typeof write>) {
        model.reply(...calls, "已保存。");
        await b.state.sendPrompt("写", { approvalMode: "auto" });
        await b.sync();
        await a.sync({ direction: "download" });
      },
      async storedText() {
        model.reply(toolCall("read", text), "读了。");
        await a.state.sendPrompt("读");
        return String(model.requests.at(-1)?.body?.messages?.at(-1)?.content);
      },
    };
  }

  test("a waiting proposal is applied and undone on top of what a sync brought", async () => {
    const { a, propose, receiveFromOther, storedText } = await twoDevices();
    await propose([...create("甲的尾声"), ...write("甲写的。")]);
    await receiveFromOther(create("乙的尾声"));

    doneValue(await a.state.approveAgentProposal(reservation(a, 0)));
    doneValue(await a.state.approveAgentProposal(reservation(a, 1)));
    expect(await storedText()).toContain("甲写的。");
    await a.sync();
    doneValue(await a.state.discardAgentProposal(reservation(a, 1)));

    expect(await storedText()).not.toContain("甲写的。");
    expect(JSON.stringify(a.state.workspaceTrees)).toMatch(/甲的尾声/);
    expect(JSON.stringify(a.state.workspaceTrees)).toMatch(/乙的尾声/);
  });

  test("a waiting proposal does not replace a text that a sync brought", async () => {
    const { a, propose, receiveFromOther, storedText } = await twoDevices();
    await propose(write("甲写的。"));
    await receiveFromOther(write("乙写的。"));

    await a.state.approveAgentProposal(reservation(a, 0));

    expect(proposalsOf(a)).toMatchObject([{ status: "conflict" }]);
    expect(await storedText()).toContain("乙写的。");
  });
});

function proposalsOf({ state }: SyncApp) {
  return projectAgentProposals(state.agentProposalState, required(state.activeDocument).projectId);
}

function reservation(app: SyncApp, index: number) {
  const { id, revision } = required(proposalsOf(app).at(index));
  return { proposalId: id, proposalRevision: revision };
}
