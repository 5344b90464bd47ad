// One feature is used while another is at work, over whole apps and real servers.
import { expect, onTestFinished, test } from "vitest";
import { projectAgentProposals } from "@/domain/proposals/state";
import { createAgentTeam, withTeamMembers } from "@/domain/teams/profile";
import { latch } from "../../tests/support/apps/agent";
import { startCommunity, startCommunityApp } from "../../tests/support/apps/community";
import { doneValue } from "../../tests/support/apps/outcome";
import { member } from "../../tests/support/apps/team";
import { modelConfig } from "../../tests/support/models/configs";
import { rewriteOpenSection } from "../../tests/support/models/section-edits";
import { startModelServer } from "../../tests/support/models/server";
import { required } from "../../tests/support/required";
import { publishedLibrary } from "../../tests/support/servers/publications";
import { trustingFetch } from "../../tests/support/servers/trusting-fetch";
import { SyncApp, startSyncApps } from "../../tests/support/sync/apps";

/** Two synced apps with a short story and the models "main" and "own". Only `a` reaches the model. */
async function startWriters() {
  const model = await startModelServer();
  onTestFinished(model.close);
  const { server, a: first, b } = await startSyncApps();
  await first.write("short", "雨夜", "");
  // The first device is started again with a fetch that chooses by scheme: addresses that begin
  // with "https:" go through trustingFetch, and the rest through the ordinary fetch. The second
  // app keeps the fetch it was started with.
  const a = await new SyncApp(server, first.device.restarted(), {
    fetch: (url, request) => (url.startsWith("https:") ? trustingFetch : fetch)(url, request),
  }).start();
  for (const id of ["main", "own"]) {
    doneValue(await a.state.saveModel(modelConfig(id, { baseUrl: model.baseUrl }), "key"));
  }
  doneValue(await a.state.selectModel("main"));
  // The order matters: the first app has to upload the story before the second can fetch it and
  // find its text in the tree below.
  await a.sync();
  await b.sync();
  const draft = b.state.workspaceTrees[0]?.children.find(({ label }) => label === "正文");
  doneValue(await b.state.selectWorkspaceDocument(required(draft?.children[0]?.document)));
  return { model, a, b };
}

test("a sync is refused during a run, and a proposal that it overtakes does not overwrite the other device's text", async () => {
  const { model, a, b } = await startWriters();
  // One latch tells the test that the run has reached its last reply, and the other keeps that
  // reply from ending. Between the two, the proposal exists and the run is still going.
  const [proposed, released] = [latch(), latch()];
  model.reply(...rewriteOpenSection("智能体的开头"), () => {
    proposed.open();
    return { text: "请过目。", holdUntil: released.opened };
  });
  // Not awaited, because the second device has to write and sync while this run is held open.
  const run = a.state.sendPrompt("写开头", { approvalMode: "request-approval" });
  await proposed.opened;
  b.state.updateDocument("另一台设备的开头");
  await b.sync();
  await expect(a.sync()).rejects.toThrow("作品正在生成或保存，请完成后再同步。");
  released.open();
  doneValue(await run);
  expect(a.state.conversation.messages.at(-1)?.status).toBe("complete");

  // The proposal still waits for approval, so this device has not changed the text itself, and the
  // other device's text comes in without an issue.
  expect((await a.sync()).issues).toEqual([]);
  const { projectId } = required(a.state.activeDocument);
  // Looked up anew at each call: an object kept from before the approval would still show the old
  // status.
  const proposal = () => required(projectAgentProposals(a.state.agentProposalState, projectId)[0]);
  await a.state.approveAgentProposal({
    proposalId: proposal().id,
    proposalRevision: proposal().revision,
  });
  expect([proposal().status, a.state.document]).toEqual(["conflict", "另一台设备的开头"]);
});

test("a member whose model another device deleted fails the prompt before any request", async () => {
  const { model, a, b } = await startWriters();
  // This member names its own model, while "main" stays the selected one. Deleting "own" therefore
  // leaves the app with a model that works, and only this member's choice is broken.
  const own = { modelMode: "custom", modelId: "own", thinkingLevel: "off", temperature: 0.7 };
  const team = withTeamMembers(createAgentTeam("default-short", "团队", "short"), [
    member("writer", own),
  ]);
  doneValue(await a.state.changeAgentTeam({ type: "save", team }));
  doneValue(await a.state.changeAgentTeam({ type: "enable", teamId: team.id, enabled: true }));
  doneValue(await a.state.selectAgentTeamMode("team"));
  doneValue(await b.state.deleteModel("own"));
  await b.sync();
  const { issues } = await a.sync();
  // Every issue of the first sync is answered with a null item. With no issues the list is empty,
  // and this is a plain second sync.
  await a.sync({ resolutions: issues.map(({ token }) => ({ token, item: null })) });

  await a.state.sendPrompt("分头写");
  expect(a.state.conversation.messages.at(-1)?.error?.message).toContain(
    "「writer」所选的模型已删除或停用",
  );
  expect(model.requests).toEqual([]);
});

test("an install saves what was just typed into a chapter, and keeps what is typed until it ends", async () => {
  const { service, app, bob } = await startCommunity();
  doneValue(await app.state.createWorkspace({ workspaceType: "long", title: "守灯人" }));
  const { id } = service.skills.seed(bob, publishedLibrary("节奏"));
  // Starts another app on a copy of the disk as a power cut would leave it, while the first app
  // goes on. It shows what has reached the disk without any flush by the test.
  const restart = async () => (await startCommunityApp(service, app.disk.afterPowerCut())).state;
  const { ref, fingerprint } = required(await app.market.preview({ contentType: "library", id }));
  app.state.updateDocument("之前");
  // Holding the download keeps the install unfinished, so the steps up to the release happen in
  // the middle of it.
  const download = service.faults.next("POST", "/download").hold();
  const installing = app.market.install({ ref, fingerprint });
  await download.arrived;
  expect((await restart()).document).toBe("之前");
  app.state.updateDocument("之前，期间");
  expect((await restart()).document).toBe("之前，期间");
  download.release();
  await installing;
  // Appends to what the editor shows now. Had the install put back an older text, "期间" would be
  // missing from the result.
  app.state.updateDocument(`${app.state.document}，之后`);
  await app.state.flushDocument();

  const state = await restart();
  expect(state.document).toBe("之前，期间，之后");
  expect(state.catalogLibraries?.skills).toMatchObject([{ title: "节奏" }]);
});
